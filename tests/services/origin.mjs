// The HTTPS origin: hands each request to its service, keeps what was asked, and spoils answers when a test says so.

import { createServer } from 'node:https';
import { answerIdentity } from './identity.mjs';
import { answerProcedure } from './procedures.mjs';
import { Refusal } from './refusal.mjs';
import { accountOf, newToken } from './state.mjs';
import { answerTable } from './tables.mjs';

/// The first prefix that fits.
const parts = [
  ['/auth/v1/', answerIdentity],
  ['/rest/v1/rpc/', answerProcedure],
  ['/rest/v1/', answerTable],
];

export async function openOrigin({ deployment, state, controls, certificate }) {
  const address = new URL(deployment.service_config.identity_url);
  const requests = [];
  let faults = [];
  let abandoned = 0;
  let connections = 0;

  Object.assign(controls, {
    /// The requests since the last call, each as the text it came in.
    requests: () => requests.splice(0),

    /// How many were given up before their answer was complete.
    abandoned: () => abandoned,

    /// How many connections there have been.
    connections: () => connections,

    /// Spoils the next `times` answers to `path`: see `send`.
    fault: (fault) => void faults.push({ times: 1, ...fault }),

    /// A token of the person with that e-mail address.
    token: ({ email, ...options }) =>
      newToken(
        state.accounts.find((account) => account.email === email),
        options,
      ),

    /// Adds rows to a table, or removes those that equal them in every member given.
    add: ({ table, rows }) => void state[table].push(...rows),
    remove: ({ table, row }) => {
      const fits = (other) => Object.entries(row).every(([key, value]) => other[key] === value);
      state[table] = state[table].filter((other) => !fits(other));
    },
  });

  function answer(request) {
    if (request.path.startsWith('/test/')) {
      const control = controls[request.path.slice('/test/'.length)];
      return control(request.body.length ? JSON.parse(request.body) : {}) ?? null;
    }
    if (request.headers.apikey !== deployment.service_config.public_key) {
      throw new Refusal(401, { message: 'No API key found in request' });
    }
    const part = parts.find(([prefix]) => request.path.startsWith(prefix));
    if (!part) throw new Refusal(404, { message: 'Not found' });
    return part[1](state, request, deployment);
  }

  const server = createServer(certificate, async (message, response) => {
    const body = Buffer.concat(await message.toArray());
    const url = new URL(message.url, address);
    const request = {
      method: message.method,
      path: url.pathname,
      query: url.searchParams,
      headers: message.headers,
      account: accountOf(state, message.headers.authorization?.replace('Bearer ', '')),
      body,
    };
    response.on('close', () => (abandoned += response.writableFinished ? 0 : 1));
    const isControl = request.path.startsWith('/test/');
    if (!isControl) requests.push(textOf(message, body));
    const fault = isControl ? undefined : faults.find(({ path }) => path === request.path);
    if (fault && --fault.times === 0) faults = faults.filter((other) => other !== fault);
    try {
      send(response, 200, answer(request), fault);
    } catch (refusal) {
      if (!(refusal instanceof Refusal)) console.error(refusal);
      send(response, refusal.status ?? 500, refusal.body ?? { message: String(refusal) }, fault);
    }
  });
  server.on('secureConnection', () => ++connections);
  await new Promise((resolve) => server.listen(address.port, resolve));
}

function textOf(message, body) {
  const lines = [`${message.method} ${message.url} HTTP/${message.httpVersion}`];
  for (let i = 0; i < message.rawHeaders.length; i += 2) lines.push(message.rawHeaders.slice(i, i + 2).join(': '));
  return Buffer.concat([Buffer.from(lines.join('\r\n') + '\r\n\r\n', 'latin1'), body]).toString();
}

/// A fault may hold: `status`, `body` (a text in place of the answer), `size` (blanks make the body that long),
/// `unannounced` (no Content-Length), `silent` (no answer at all), and `deliver` (only so many bytes of the body come).
/// After the last two the connection stays open, or breaks with `cut`.
function send(response, status, value, fault = {}) {
  if (fault.silent) return void (fault.cut && response.socket.destroy());
  const body = Buffer.from((fault.body ?? JSON.stringify(value)).padEnd(fault.size ?? 0));
  const headers = { 'Content-Type': 'application/json' };
  if (!fault.unannounced) headers['Content-Length'] = body.length;
  if (fault.status >= 300 && fault.status < 400) headers.Location = '/auth/v1/settings';
  response.writeHead(fault.status ?? status, headers);
  if (fault.deliver === undefined) return void response.end(body);
  response.flushHeaders();
  response.write(body.subarray(0, fault.deliver), () => fault.cut && response.socket.destroy());
}
