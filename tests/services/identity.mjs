// The identity service: signs people in, and knows who the holder of a token is.

import { randomUUID } from 'node:crypto';
import { Redirect } from './redirect.mjs';
import { Refusal } from './refusal.mjs';
import { newCode, newTokens, redeemCode, refresh } from './sign_ins.mjs';

const scopes = {
  keycloak: 'openid profile email',
  google: 'openid email profile',
  azure: 'openid email profile',
  apple: 'name email',
};

const requireThat = (condition, status, msg) => {
  if (!condition) throw new Refusal(status, { code: status, msg });
};

function requireChallenge({ code_challenge, code_challenge_method }) {
  const isChallenge = /^[\w-]{43}$/.test(code_challenge) && code_challenge_method === 's256';
  requireThat(isChallenge, 400, 'Invalid code challenge');
}

/// The person at the browser signs in without being asked: the one whom the address names, or else Pia.
function letIn(state, { redirect_to, code_challenge, login_hint = 'pia@example.com' }) {
  const account = state.accounts.find(({ email }) => email === login_hint);
  const answer = account
    ? { code: newCode(state, account, code_challenge) }
    : { error: 'access_denied', error_description: 'Nobody has this address' };
  return new Redirect(`${redirect_to}&${new URLSearchParams(answer)}`);
}

const open = {
  'GET /auth/v1/authorize': (state, { query }) => {
    const asked = Object.fromEntries(query);
    requireThat(state.settings.external[asked.provider], 400, 'Unsupported provider');
    requireThat(asked.scopes === scopes[asked.provider], 400, 'Invalid scopes');
    requireChallenge(asked);
    return letIn(state, asked);
  },

  // The page of an enterprise.
  'GET /auth/v1/sso': (state, { query }) => letIn(state, Object.fromEntries(query)),
};

const answers = {
  'GET /auth/v1/settings': (state) => state.settings,

  'POST /auth/v1/sso': (state, { url }, { domain, skip_http_redirect, ...asked }) => {
    requireThat(domain === 'example.com' && skip_http_redirect === true, 404, 'No such enterprise');
    requireChallenge(asked);
    return { url: `${url.origin}/auth/v1/sso?${new URLSearchParams(asked)}` };
  },

  'POST /auth/v1/token': (state, { query, whenLost }, body) => {
    if (query.get('grant_type') === 'pkce') return redeemCode(state, body.auth_code, body.code_verifier);
    requireThat(query.get('grant_type') === 'refresh_token', 400, 'Unsupported grant type');
    return refresh(state, body.refresh_token, whenLost);
  },
};

/// For the holder of a token.
const personal = {
  'GET /auth/v1/user': (state, { account }) => ({ id: account.id, email: account.email, factors: account.factors }),

  'POST /auth/v1/logout': (state, { account, query }) => {
    requireThat(query.get('scope') === 'local', 400, 'Unsupported scope');
    state.signIns.ended.add(account.session);
    return null;
  },

  'POST /auth/v1/factors/{}/challenge': (state, { account }, body, factor) => {
    requireThat(account.factors.some(({ id }) => id === factor), 404, 'No such factor');
    const id = randomUUID();
    state.signIns.challenges.set(id, factor);
    return { id: id.toUpperCase() };
  },

  'POST /auth/v1/factors/{}/verify': (state, { account }, { challenge_id, code }, factor) => {
    requireThat(state.signIns.challenges.get(challenge_id) === factor, 404, 'No such challenge');
    requireThat(code === state.second_factor_code, 422, 'Invalid code');
    state.signIns.challenges.delete(challenge_id);
    return newTokens(state, { account, aal: 'aal2', session: account.session });
  },
};

export function answerIdentity(state, request) {
  const [, before, factor, after] = request.path.match(/^(.*\/factors\/)([^/]+)(\/.*)$/) ?? [];
  const name = `${request.method} ${factor ? `${before}{}${after}` : request.path}`;
  const answer = open[name] ?? answers[name] ?? personal[name];
  requireThat(answer, 404, 'Not found');
  requireThat(open[name] || request.hasKey, 401, 'No API key found in request');
  requireThat(!personal[name] || request.account, 401, 'Invalid token');
  return answer(state, request, request.body.length ? JSON.parse(request.body) : {}, factor);
}
