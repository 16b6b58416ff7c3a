// The data service's tables, read with filters: /rest/v1/devices?name=ilike.*desk*&select=id,name&order=id.asc&limit=51

import { Refusal } from './refusal.mjs';
import { organizationOf, isStaff } from './people.mjs';

/// Which rows the holder of a token gets to see.
const visible = {
  users: (state, account, row) => row.auth_user_id === account.id,
  organizations: (state, account, row) => row.id === organizationOf(state, account),
  devices: (state, account, row) =>
    isStaff(state, account) || (row.organization_id ?? 'none') === organizationOf(state, account),
  remote_device_enrollments: (state, account, row) => visible.devices(state, account, deviceOf(state, row)),
};

const deviceOf = (state, enrollment) => state.devices.find(({ id }) => id === enrollment.device_id);
const parents = { remote_device_enrollments: { devices: deviceOf } };

export function answerTable(state, { method, path, query, account }) {
  const table = path.slice('/rest/v1/'.length);
  if (method !== 'GET' || !Object.hasOwn(visible, table)) throw new Refusal(404, { message: 'Not found' });
  if (!account) throw new Refusal(401, { message: 'JWT invalid' });

  let rows = state[table].filter((row) => visible[table](state, account, row));
  // Embedded rows hang on theirs, so that "devices.name" is a path like any other.
  for (const [name, parentOf] of Object.entries(parents[table] ?? {})) {
    rows = rows.map((row) => ({ ...row, [name]: parentOf(state, row) }));
  }
  for (const [column, condition] of query) {
    if (!['select', 'order', 'limit'].includes(column)) {
      rows = rows.filter((row) => fits(valueAt(row, column), condition));
    }
  }
  const order = query.get('order')?.replace('.asc', '');
  if (order) rows.sort((a, b) => (valueAt(a, order) < valueAt(b, order) ? -1 : 1));
  const columns = split(query.get('select') ?? Object.keys(rows[0] ?? {}).join());
  return rows.slice(0, query.get('limit') ?? rows.length).map((row) => pick(row, columns));
}

function valueAt(row, column) {
  const value = column.split('.').reduce((part, name) => part?.[name], row);
  if (value === undefined) throw new Refusal(400, { code: '42703', message: `column ${column} does not exist` });
  return value;
}

function fits(value, condition) {
  const [, operator, operand] = condition.match(/^(\w+)\.(.*)$/s);
  switch (operator) {
    case 'eq':
      return String(value) === operand;
    case 'gt':
      return typeof value === 'number' ? value > Number(operand) : value > operand;
    case 'is':
      return String(value) === operand;
    case 'ilike':
      return pattern(operand).test(value);
    default:
      throw new Refusal(400, { code: 'PGRST100', message: `unexpected "${condition}"` });
  }
}

/// "*" and "%" stand for any text, "_" for any character, and a backslash makes the next character an ordinary one.
function pattern(text) {
  const source = text.replace(/\\(.)|([*%])|(_)|(.)/gs, (match, literal, any, one, plain) =>
    any ? '.*' : one ? '.' : (literal ?? plain).replace(/[.*+?^${}()|[\]\\/]/, '\\$&'),
  );
  return new RegExp(`^${source}$`, 'isu');
}

/// "id,devices!inner(id,name)" at the commas outside of brackets.
const split = (select) => select.match(/[^,(]+(\([^)]*\))?/g) ?? [];

function pick(row, columns) {
  return Object.fromEntries(
    columns.map((column) => {
      const [, name, nested] = column.match(/^(\w+)(?:!inner)?(?:\((.*)\))?$/);
      return [name, nested ? pick(row[name], split(nested)) : valueAt(row, name)];
    }),
  );
}
