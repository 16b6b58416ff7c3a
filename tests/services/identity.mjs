// The identity service: who the holder of a token is.

import { Refusal } from './refusal.mjs';

const answers = {
  'GET /auth/v1/user': (state, { account }) => {
    if (!account) throw new Refusal(401, { code: 401, msg: 'Invalid token' });
    return { id: account.id, email: account.email, factors: account.factors };
  },
  'GET /auth/v1/settings': (state) => state.settings,
};

export function answerIdentity(state, request) {
  const answer = answers[`${request.method} ${request.path}`];
  if (!answer) throw new Refusal(404, { code: 404, msg: 'Not found' });
  return answer(state, request);
}
