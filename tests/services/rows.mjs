// Small things that all procedures do with rows.

import { randomUUID } from 'node:crypto';
import { Refusal } from './refusal.mjs';

export const now = () => new Date().toISOString();
export const inDays = (days) => new Date(Date.now() + days * 86_400_000).toISOString();

/// Adds a row with an id of its own.
export function insert(table, row) {
  const inserted = { id: randomUUID(), ...row };
  table.push(inserted);
  return inserted;
}

/// The row with these members, or a refusal.
export function find(table, members) {
  const row = table.find((other) => Object.entries(members).every(([key, value]) => other[key] === value));
  if (!row) throw new Refusal(404, { code: 'P0002', message: 'Not found' });
  return row;
}

/// Removes the row with these members; whether there was one.
export function remove(table, members) {
  const index = table.findIndex((other) => Object.entries(members).every(([key, value]) => other[key] === value));
  if (index >= 0) table.splice(index, 1);
  return index >= 0;
}

export const only = (row, ...keys) => Object.fromEntries(keys.map((key) => [key, row[key] ?? null]));
