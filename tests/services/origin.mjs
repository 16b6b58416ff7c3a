// The HTTPS origin: hands each request to its service, keeps what was asked, and spoils answers when a test says so.

import { createServer as createPlainServer } from 'node:http';
import { createServer } from 'node:https';
import { setTimeout } from 'node:timers/promises';
import { answerAssistant } from './assistant.mjs';
import { answerAuthority } from './authority.mjs';
import { browse } from './browser.mjs';
import { answerIdentity } from './identity.mjs';
import { listen } from './listen.mjs';
import { answerMeetings } from './meetings.mjs';
import { answerProcedure } from './procedures.mjs';
import { Redirect } from './redirect.mjs';
import { Refusal } from './refusal.mjs';
import { accountOf, newToken } from './state.mjs';
import { answerTable } from './tables.mjs';
import { answerUpdates, publishRelease } from './updates.mjs';

/// The first prefix that fits.
const parts = [
  ['/auth/v1/', answerIdentity],
  ['/rest/v1/rpc/', answerProcedure],
  ['/rest/v1/', answerTable],
  ['/v1/', answerAuthority],
  ['/storage/v1/', answerUpdates],
  ['/meet/', answerMeetings],
  ['/api/', answerAssistant],
];

/// Browsers come to the identity service, too, and others know no keys.
const needsKey = (part) => !part || part[1] === answerProcedure || part[1] === answerTable;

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

    /// Spoils the next `times` answers to `path`, to all paths `under` one, or to any, `after` so many sound ones: see
    /// `send`. With `unheard` the service does not even get to see the request.
    fault: (fault) => void faults.push({ times: 1, after: 0, ...fault }),

    /// Ends all faults, and tells how many are left over.
    mend: () => faults.splice(0).length,

    /// A token of the person with that e-mail address.
    token: ({ email, ...options }) =>
      newToken(
        state.accounts.find((account) => account.email === email),
        options,
      ),

    /// What people who sign in are told of the lifetime of their tokens. In truth it is an hour.
    told_lifetime: ({ seconds }) => void (state.signIns.told_lifetime = seconds),

    /// What shall be wrong with the next device ticket, though it is signed: `nonce`, `version`, `seconds`, `staff`.
    ticket_mistake: (mistake) => void (state.ticketMistake = mistake),

    /// Makes a program the newest release: see `publishRelease`.
    release: (release) => publishRelease(state, release),

    /// Opens an address as a person at a browser would.
    browse: ({ address }) => browse(address),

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
    const part = parts.find(([prefix]) => request.path.startsWith(prefix));
    if (!request.hasKey && needsKey(part)) {
      throw new Refusal(401, { message: 'No API key found in request' });
    }
    if (!part) throw new Refusal(404, { message: 'Not found' });
    return part[1](state, request, deployment);
  }

  function takeFault(path) {
    const fault = faults.find((each) => (each.path ?? path) === path && path.startsWith(each.under ?? ''));
    if (!fault || fault.after-- > 0) return undefined;
    if (--fault.times === 0) faults = faults.filter((other) => other !== fault);
    return fault;
  }

  async function serve(message, response) {
    const body = Buffer.concat(await message.toArray());
    const url = new URL(message.url, address);
    const request = {
      method: message.method,
      url,
      path: url.pathname,
      query: url.searchParams,
      headers: message.headers,
      hasKey: message.headers.apikey === deployment.service_config.public_key,
      account: accountOf(state, message.headers.authorization?.replace('Bearer ', '')),
      body,
      whenLost: (then) => response.on('close', () => response.writableFinished || then()),
    };
    request.whenLost(() => ++abandoned);
    const isControl = request.path.startsWith('/test/');
    if (!isControl) requests.push(textOf(message, body));
    const fault = isControl ? undefined : takeFault(request.path);
    try {
      const value = fault?.unheard ? {} : await answer(request);
      if (fault?.delay) await setTimeout(fault.delay);
      send(response, 200, value, fault);
    } catch (refusal) {
      if (!(refusal instanceof Refusal)) console.error(refusal);
      send(response, refusal.status ?? 500, refusal.body ?? { message: String(refusal) }, fault);
    }
  }

  // Who gives up in the middle of a request, or sends none, gets no answer.
  const listener = (message, response) => void serve(message, response).catch(() => response.destroy());
  const server = createServer(certificate, listener);
  server.on('secureConnection', () => ++connections);
  await listen(server, address.port);

  // A computer on which somebody tries the system may have such a server already.
  const assistant = new URL(deployment.assistant_server);
  await new Promise((resolve) => {
    createPlainServer(listener).on('error', resolve).listen(assistant.port, assistant.hostname, resolve);
  });
}

function textOf(message, body) {
  const lines = [`${message.method} ${message.url} HTTP/${message.httpVersion}`];
  for (let i = 0; i < message.rawHeaders.length; i += 2) lines.push(message.rawHeaders.slice(i, i + 2).join(': '));
  return Buffer.concat([Buffer.from(lines.join('\r\n') + '\r\n\r\n', 'latin1'), body]).toString();
}

function alter(text, which) {
  let index = 0;
  return text.replace(/\d+/g, (number) => (index++ === which ? Number(number) ^ 1 : number));
}

/// A fault may hold: `delay` (milliseconds), `status`, `body` (a text in place of the answer), `alter` (which of its
/// numbers gets another last bit), `size` (blanks make the body that long), `unannounced` (no Content-Length), `fast` (by
/// so many seconds the time is wrong that it tells), `silent` (no answer at all), and `deliver` (only so many bytes of
/// the body come). After the last two the connection stays open, or breaks with `cut`. With `leave` the service ends the
/// connection after the answer, without having said so.
function send(response, status, value, fault = {}) {
  if (fault.silent) return void (fault.cut && response.destroy());
  const encoding = Buffer.isBuffer(value) ? 'latin1' : 'utf8';
  const text = fault.body ?? (Buffer.isBuffer(value) ? value.toString(encoding) : JSON.stringify(value));
  const altered = fault.alter === undefined ? text : alter(text, fault.alter);
  const body = Buffer.from(altered.padEnd(fault.size ?? 0), encoding);
  const headers = { 'Content-Type': 'application/json' };
  if (!fault.unannounced) headers['Content-Length'] = body.length;
  if (fault.fast) headers.Date = new Date(Date.now() + fault.fast * 1000).toUTCString();
  if (fault.status >= 300 && fault.status < 400) headers.Location = '/auth/v1/settings';
  if (value instanceof Redirect) [status, headers.Location] = [302, value.location];
  response.writeHead(fault.status ?? status, headers);
  const { socket } = response;
  if (fault.deliver === undefined) return void response.end(body, () => fault.leave && socket.end());
  response.flushHeaders();
  response.write(body.subarray(0, fault.deliver), () => fault.cut && response.destroy());
}
