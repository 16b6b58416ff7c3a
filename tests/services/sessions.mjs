// The sessions that the connection service arranges between two registered devices.

import { randomBytes, randomUUID } from 'node:crypto';
import { nil } from './state.mjs';
import { helloMessage, isSignedBy } from './tickets.mjs';

const decideWithin = 90_000;
const abandonRestartWithin = 35_000;
const invitationSeconds = 300;

/// Two devices and the road they are on. A renewed connection gives a session a further name; the names before stay
/// valid, and it goes back to them when the renewal fails.
class Session {
  names = [randomUUID()];
  accepted = false;
  introductions = new Map(); // what both were told of each other, by the name that the session had
  known = new Map(); // the ticket of the other side that each device has seen
  timers = new Map(); // by what they wait for

  constructor(viewer, host, details = {}) {
    Object.assign(this, { viewer, host, unattended: false, ...details });
  }

  get name() {
    return this.names.at(-1);
  }

  has(device) {
    return device === this.viewer || device === this.host;
  }

  other(device) {
    return device === this.viewer ? this.host : this.viewer;
  }

  /// Gives both the newest tickets, and a number that is used once.
  introduce(message) {
    const introduction = {
      ...message,
      session: this.name,
      nonce: [...randomBytes(32)],
      controller_identity: this.viewer.ticket,
      host_identity: this.host.ticket,
    };
    this.introductions.set(this.name, introduction);
    for (const device of [this.viewer, this.host]) {
      this.known.set(device, this.other(device).ticket);
      device.send(introduction);
    }
  }

  /// Tells a device of the other side's ticket, if it is a new one.
  renewPeerOf(device) {
    const { ticket } = this.other(device);
    if (!this.accepted || !device.line || this.known.get(device) === ticket) return;
    this.known.set(device, ticket);
    device.send({ type: 'peer_renewed', session: this.name, identity: ticket });
  }

  wait(reason, milliseconds, then) {
    this.stopWaiting(reason);
    this.timers.set(reason, setTimeout(then, milliseconds));
  }

  stopWaiting(reason) {
    clearTimeout(this.timers.get(reason));
    this.timers.delete(reason);
  }
}

export class Sessions {
  #sessions = new Set();
  #invitations = new Map();
  #service;

  constructor(service) {
    this.#service = service;
  }

  get size() {
    return this.#sessions.size;
  }

  /// False for a message that concerns no session.
  handle(device, message) {
    if (!Object.hasOwn(handlers, message.type)) return false;
    const session = message.session && this.#find(device, message.session);
    handlers[message.type](this, device, message, session);
    return true;
  }

  /// The device is gone. Its sessions wait for it for a while.
  hold(device) {
    for (const session of this.#of(device)) {
      const giveUp = () => this.end(session, 'disconnected', [session.other(device)]);
      session.wait(device, this.#service.holdFor, giveUp);
    }
  }

  /// Gives the newest ticket of a device to everybody who is connected to it.
  shareTicket(device) {
    for (const session of this.#of(device)) session.renewPeerOf(session.other(device));
  }

  #of(device) {
    return [...this.#sessions].filter((session) => session.has(device));
  }

  #find(device, name) {
    return this.#of(device).find(({ names }) => names.includes(name));
  }

  /// Asks the host. The answer comes as `decide`.
  open(session, details = {}) {
    this.#sessions.add(session);
    const { viewer, host, unattended, name } = session;
    host.send({
      type: 'consent',
      session: name,
      requester_connection: viewer.host,
      requester: viewer.profile,
      requester_tenant: viewer.tenant,
      unattended,
      requester_identity: viewer.ticket,
      joining: null,
      switched: null,
      ...details,
    });
    session.wait('decision', decideWithin, () => this.end(session, 'rejected', [viewer]));
  }

  end(session, reason, told = [session.viewer, session.host]) {
    this.#sessions.delete(session);
    for (const cause of [...session.timers.keys()]) session.stopWaiting(cause);
    for (const device of told) device.send({ type: 'closed', session: session.name, reason });
  }

  /// Answers a request with exactly one message, and asks the host when it may be asked.
  request(viewer, hostId, { unattended = false, code } = {}) {
    const host = this.#service.deviceOf(hostId);
    const refusal = this.#refusalOf(viewer, host, { unattended, code });
    if (refusal) return viewer.send({ type: 'error', code: refusal });
    if (code !== undefined) Object.assign(host, { code: null, admitted: { code, viewer } });
    const session = new Session(viewer, host, { unattended: unattended || (code !== undefined && !host.supportHost) });
    viewer.send({ type: 'requested', session: session.name });
    this.open(session);
  }

  #refusalOf(viewer, host, { unattended, code }) {
    if (host.host < 100_000_000 || host.host > 999_999_999 || host === viewer) return 'invalid';
    if (!host.line || (unattended && !host.unattended)) return 'unavailable';
    if (!mayConnect(viewer, host) || (code !== undefined && !host.opensWith(code, viewer))) return 'forbidden';
    // Several people can look after a computer that nobody sits at.
    const running = this.#of(host).filter((session) => session.host === host);
    const isOpen = running.every((session) => session.unattended && unattended && session.viewer !== viewer);
    return isOpen ? undefined : 'busy';
  }

  /// True when the device tells a failed renewal from an end.
  canRenewAgain(device) {
    return this.#service.offered.includes('renewagain') && device.features.includes('renewagain');
  }

  lease(device, session) {
    const expiry = Math.min(Math.floor(Date.now() / 1000) + 3600, device.ticket.expires_at);
    device.send({ type: 'ice', session, lease: { expires_at: expiry, servers: this.#service.iceServers } });
  }

  /// The peers check this, too. Here it shows which of them went wrong.
  isGenuine(session, device, name, hello) {
    const message = helloMessage(this.#service.labels, session.introductions.get(name), hello);
    const role = device === session.host ? 'host' : 'controller';
    return hello.role === role && isSignedBy(device.ticket.public_key, message, hello.signature);
  }

  /// The renewed connection failed: both go on under the name before.
  fallBack(session, device) {
    session.stopWaiting('restart');
    session.other(device).send({ type: 'closed', session: session.names.pop(), reason: 'disconnected' });
  }

  /// Back after a lost connection. The other side's ticket may have changed meanwhile, too.
  resume(session, device, name) {
    session.stopWaiting(device);
    device.send({ type: 'resumed', session: name });
    session.renewPeerOf(session.other(device));
    session.renewPeerOf(device);
  }

  invite(session, inviter, { user, device, control }) {
    if (!session.host.features.includes('join')) return inviter.send({ type: 'error', code: 'unavailable' });
    const invitation = randomUUID();
    const colleagues = this.#service
      .registered()
      .filter((each) => (each.host === device || each.profile === user) && !session.has(each));
    this.#invitations.set(invitation, { session, inviter, control, until: Date.now() + invitationSeconds * 1000 });
    for (const colleague of colleagues) {
      colleague.send({
        type: 'invited',
        invitation,
        host: session.host.host,
        inviter: inviter.profile,
        inviter_connection: inviter.host,
        control,
        unattended: session.unattended,
        expires_in: invitationSeconds,
      });
    }
    inviter.send({ type: 'invite_status', invitation, delivered: colleagues.length });
  }

  join(colleague, id) {
    const { session: joined, inviter, control, until } = this.#invitations.get(id) ?? {};
    if (!this.#sessions.has(joined) || until < Date.now()) return colleague.send({ type: 'error', code: 'unavailable' });
    if (!mayConnect(colleague, joined.host)) return colleague.send({ type: 'error', code: 'forbidden' });
    this.#invitations.delete(id);
    const session = new Session(colleague, joined.host, { unattended: joined.unattended, joined });
    colleague.send({ type: 'requested', session: session.name });
    // The host knows a session by its first name for as long as it lasts.
    const joining = {
      session: joined.names[0],
      inviter: inviter.profile,
      inviter_connection: inviter.host,
      control,
    };
    this.open(session, { joining });
  }

  /// Ends the session and begins one in which the host is the viewer.
  switchSides(session, asker) {
    const { viewer, host } = session;
    if (!session.other(asker).features.includes('switch')) return asker.send({ type: 'error', code: 'unavailable' });
    if ([...this.#sessions].some(({ joined }) => joined === session)) return asker.send({ type: 'error', code: 'busy' });
    this.end(session, 'switched');
    const next = new Session(host, viewer);
    host.send({ type: 'switched', previous: session.name, session: next.name, host: viewer.host });
    this.open(next, { switched: { previous: session.name, by: asker.host } });
  }
}

/// Staff help everybody, others their own company. A computer that hosts by itself asks for nothing.
function mayConnect(viewer, host) {
  return viewer.ticket.version === 1 && (viewer.ticket.staff || viewer.tenant === host.tenant);
}

/// What a device says about sessions. A session that is unknown, or over, is ignored: the message may have crossed its end.
const handlers = {
  request: (sessions, device, { host }) => sessions.request(device, host),
  request_unattended: (sessions, device, { host }) => sessions.request(device, host, { unattended: true }),
  request_with_code: (sessions, device, { host, code }) => sessions.request(device, host, { code }),

  decide: (sessions, device, { accept }, session) => {
    if (session?.host !== device || !session.timers.has('decision')) return;
    session.stopWaiting('decision');
    if (!accept) return sessions.end(session, 'rejected', [session.viewer]);
    session.accepted = true;
    session.introduce({ type: 'accepted' });
  },

  ice: (sessions, device, { session: name }, session) => {
    if (session || name === nil) sessions.lease(device, name);
  },

  signal: (sessions, device, { session: name, payload }, session) => {
    if (!session?.accepted) return;
    const isFalse = payload.kind === 'identity' && !sessions.isGenuine(session, device, name, payload.value);
    if (isFalse) device.refuse('the signature of a hello');
    else session.other(device).send({ type: 'signal', session: name, payload });
  },

  restart: (sessions, device, { session: previous }, session) => {
    if (!session?.accepted || session.viewer !== device) return;
    session.names.push(randomUUID());
    session.introduce({ type: 'restarted', previous });
    session.wait('restart', abandonRestartWithin, () => session.stopWaiting('restart'));
  },

  renewal_failed: (sessions, device, { session: name }, session) => {
    if (session?.name === name && session.names.length > 1) sessions.fallBack(session, device);
  },

  close: (sessions, device, { session: name }, session) => {
    if (!session) return;
    const isFailedRestart = session.name === name && session.timers.has('restart') && !sessions.canRenewAgain(device);
    if (isFailedRestart) sessions.fallBack(session, device);
    else sessions.end(session, 'requested');
  },

  resume: (sessions, device, { session: name }, session) => {
    if (session) sessions.resume(session, device, name);
    else device.send({ type: 'error', code: 'unavailable' });
  },

  invite: (sessions, device, message, session) => {
    if (session?.accepted) sessions.invite(session, device, message);
    else device.send({ type: 'error', code: 'unavailable' });
  },

  join_session: (sessions, device, { invitation }) => sessions.join(device, invitation),

  switch_sides: (sessions, device, message, session) => {
    if (session?.accepted) sessions.switchSides(session, device);
    else device.send({ type: 'error', code: 'unavailable' });
  },
};
