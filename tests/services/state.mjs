// What all services know: the tables of seed.json, and the tokens by which people are recognised.

import { readFileSync } from 'node:fs';
import { publicKey } from './keys.mjs';

export const nil = '00000000-0000-0000-0000-000000000000';

export function newState() {
  const state = JSON.parse(readFileSync(new URL('seed.json', import.meta.url)));
  state.signIns = { codes: new Map(), refreshTokens: new Map(), challenges: new Map(), ended: new Set(), told_lifetime: 3600 };
  for (const enrollment of state.remote_device_enrollments) {
    const { name } = state.devices.find((device) => device.id === enrollment.device_id);
    enrollment.public_key ??= '\\x' + publicKey(`Zelto Remote local device ${name}`).toString('hex');
  }
  return state;
}

const segment = (value) => Buffer.from(JSON.stringify(value)).toString('base64url');

/// A token that says who its holder is. Nobody checks its signature.
export function newToken(account, { aal = account.aal, session, seconds = 3600 } = {}) {
  const exp = Math.floor(Date.now() / 1000) + seconds;
  return [{ alg: 'none' }, { sub: account.id, role: 'authenticated', aal, session_id: session, exp }, 'nobody checks this']
    .map(segment)
    .join('.');
}

/// The account that a token speaks for, with the level at which its holder signed in.
export function accountOf(state, token) {
  try {
    const claims = JSON.parse(Buffer.from(token.split('.')[1], 'base64url'));
    const account = state.accounts.find(({ id }) => id === claims.sub);
    const hasEnded = claims.exp <= Date.now() / 1000 || state.signIns.ended.has(claims.session_id);
    const isValid = claims.role === 'authenticated' && !hasEnded;
    if (!isValid || !account) return undefined;
    return { ...account, aal: claims.aal, session: claims.session_id, expires_at: claims.exp };
  } catch {
    return undefined;
  }
}
