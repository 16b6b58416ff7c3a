// The service of the meeting rooms.

import { randomBytes } from 'node:crypto';
import { Refusal } from './refusal.mjs';

export function answerMeetings(state, { method, path, account, body }, deployment) {
  if (method !== 'POST' || path !== '/meet/api/rooms') throw new Refusal(404, { message: 'Not found' });
  if (!account) throw new Refusal(401, { message: 'Sign in first' });
  const [code, key] = [randomBytes(6), randomBytes(16)].map((bytes) => bytes.toString('hex'));
  const room = code.match(/..../g).join('-');
  return { room, host: `${deployment.meeting_service}/meet/#${room}.${key}`, title: JSON.parse(body).title };
}
