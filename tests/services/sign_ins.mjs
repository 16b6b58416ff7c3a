// Who is signed in: the codes that browsers bring back, and the tokens for which they are exchanged.

import { createHash, randomBytes, randomUUID } from 'node:crypto';
import { Refusal } from './refusal.mjs';
import { newToken } from './state.mjs';

const newSecret = () => randomBytes(24).toString('base64url');

function refuse() {
  throw new Refusal(400, { error: 'invalid_grant' });
}

export function newCode({ signIns }, account, challenge) {
  const code = newSecret();
  signIns.codes.set(code, { account, challenge });
  return code;
}

/// Only whoever asked for a code knows the verifier behind its challenge. A code serves once.
export function redeemCode({ signIns }, code, verifier) {
  const { account, challenge } = signIns.codes.get(code) ?? {};
  signIns.codes.delete(code);
  if (!account || createHash('sha256').update(verifier).digest('base64url') !== challenge) refuse();
  return newTokens({ signIns }, { account, aal: 'aal1', session: randomUUID() });
}

export function newTokens({ signIns }, signIn) {
  const { account, aal, session } = signIn;
  const refresh_token = newSecret();
  signIns.refreshTokens.set(refresh_token, { signIn });
  const access_token = newToken(account, { aal, session });
  return { access_token, token_type: 'bearer', expires_in: signIns.told_lifetime, refresh_token };
}

/// A refresh token serves once. When the answer was lost on the way, it gets the same answer once more. Any other second
/// use counts as theft, and ends the sign-in for everybody who holds a token of it.
export function refresh({ signIns }, token, whenLost) {
  const known = signIns.refreshTokens.get(token);
  if (!known || signIns.ended.has(known.signIn.session)) refuse();
  const answer = known.isSpent ? known.lost : newTokens({ signIns }, known.signIn);
  if (!answer) {
    signIns.ended.add(known.signIn.session);
    refuse();
  }
  Object.assign(known, { isSpent: true, lost: undefined });
  whenLost(() => (known.lost = answer));
  return answer;
}
