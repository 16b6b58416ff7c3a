// The connection service: registers devices and carries what they say to each other until they talk directly.

import { randomBytes } from 'node:crypto';
import { createServer } from 'node:https';
import { createServer as createTcpServer } from 'node:net';
import { readClientMessage, readToken } from './client_messages.mjs';
import { connectionControls, newFaults } from './connection_faults.mjs';
import { listen } from './listen.mjs';
import { Sessions } from './sessions.mjs';
import { faultOf, isSignedBy, loginRecord, uuidText } from './tickets.mjs';
import { frameOf, opcodes, Websocket } from './websocket.mjs';

const betweenPings = 20_000; // the engine gives up after 50 seconds of silence
const refused = 1008;

/// A device that has registered once. It outlives its connections.
class Device {
  line = undefined; // the connection, while there is one
  code = null; // the one-time code, until somebody has used it
  admitted = null; // who has, and may come back with it

  constructor(host) {
    this.host = host;
  }

  /// Only the one-time code outlives a registration.
  register(line, ticket) {
    this.line?.end(refused, 'registered anew');
    Object.assign(this, { line, ticket, features: [], unattended: false, supportHost: false });
  }

  setCode(code) {
    Object.assign(this, { code, admitted: null });
  }

  tellCode() {
    const required = Boolean(this.code || this.admitted);
    this.send({ type: 'support_code', required, code: this.code, lifetime_seconds: this.code ? 600 : 0 });
  }

  opensWith(code, viewer) {
    return code === this.code || (this.admitted?.code === code && this.admitted.viewer === viewer);
  }

  get profile() {
    return uuidText(this.ticket.identity.profile);
  }

  get tenant() {
    return this.ticket.identity.tenant && uuidText(this.ticket.identity.tenant);
  }

  send(message) {
    this.line?.send(message);
  }

  refuse(reason) {
    this.line?.refuse(reason);
  }
}

/// One connection, from the upgrade to its end.
class Line {
  device = undefined; // once it has proved itself
  #service;
  #ticket;
  #challenge;
  #pings = setInterval(() => this.websocket.sendFrame(frameOf(opcodes.ping, '')), betweenPings);
  #expiry;

  constructor(service, socket, request) {
    this.#service = service;
    this.websocket = new Websocket(socket, request, {
      onText: (text) => this.#read(text),
      onPong: (text) => text && service.pongs.push(text),
      onEnd: (wasClosed) => {
        service.ends.push(wasClosed ? 'closed' : 'lost');
        this.#onEnd();
      },
    });
  }

  send(message) {
    this.#service.faults.spoil(message, (spoiled) => this.websocket.sendText(JSON.stringify(spoiled)));
  }

  end(code, reason) {
    this.websocket.close(code, reason);
    this.#onEnd();
  }

  #onEnd() {
    clearInterval(this.#pings);
    clearTimeout(this.#expiry);
    this.#service.lines.delete(this);
    if (this.device?.line !== this) return;
    this.device.line = undefined;
    this.#service.online.splice(this.#service.online.indexOf(this.device.host), 1);
    this.#service.sessions.hold(this.device);
  }

  #read(text) {
    const message = readClientMessage(text);
    if (!message) return this.refuse(`no message of an engine: ${text}`);
    this.#service.received.push(message);
    if (this.device) return this.#handle(message);
    if (message.type === 'authenticate_device') return this.#challengeDevice(message);
    if (message.type === 'prove_device' && this.#challenge) return this.#welcome(message);
    this.refuse(`${message.type} before the registration`);
  }

  refuse(reason) {
    console.error(`refused a connection: ${reason}`);
    this.end(refused, reason.slice(0, 100));
  }

  #challengeDevice({ token, device }) {
    const ticket = readToken(token);
    const fault = ticket ? faultOf(this.#service.labels, ticket) : 'form';
    if (fault) return this.refuse(`the ${fault} of a ticket`);
    if (uuidText(ticket.identity.device) !== device) return this.refuse('the ticket of another device');
    this.#ticket = ticket;
    this.#challenge = { ...ticket.identity, nonce: [...randomBytes(32)] };
    this.send({ type: 'device_challenge', challenge: this.#challenge });
  }

  #welcome({ signature }) {
    const record = loginRecord(this.#service.labels, this.#challenge);
    if (!isSignedBy(this.#ticket.public_key, record, signature)) return this.refuse('the signature of a device');
    const device = this.#service.deviceOf(this.#ticket.identity.connection_id);
    device.register(this, this.#ticket);
    this.device = device;
    this.#service.online.push(device.host);
    this.#endWithTicket();
    this.send({ type: 'ready', host: device.host, protocol: 2 });
    if (device.code || device.admitted) device.tellCode();
  }

  /// A registration lasts as long as its ticket.
  #endWithTicket() {
    clearTimeout(this.#expiry);
    this.#expiry = setTimeout(() => this.end(refused, 'expired'), this.device.ticket.expires_at * 1000 - Date.now());
  }

  #handle(message) {
    const handler = registrationHandlers[message.type];
    if (handler) return handler(this.#service, this.device, message);
    if (message.type === 'renew') return this.#renew(message);
    if (!this.#service.sessions.handle(this.device, message)) this.refuse(`${message.type} after the registration`);
  }

  #renew({ token }) {
    const ticket = readToken(token);
    const named = ({ identity, public_key: key }) => JSON.stringify([{ ...identity, nonce: null }, key]);
    if (!ticket || faultOf(this.#service.labels, ticket) || named(ticket) !== named(this.device.ticket)) {
      return this.send({ type: 'error', code: 'forbidden' });
    }
    this.device.ticket = ticket;
    this.#endWithTicket();
    this.send({ type: 'renewed', expires_at: ticket.expires_at });
    this.#service.sessions.shareTicket(this.device);
  }
}

/// What a device says that concerns no session.
const registrationHandlers = {
  configure_unattended: (service, device, { enabled }) => {
    device.unattended = enabled;
    device.send({ type: 'unattended_status', enabled });
  },

  configure_support_host: (service, device, { enabled }) => {
    device.supportHost = enabled;
    device.send({ type: 'support_host_status', enabled });
  },

  capabilities: (service, device, { features }) => {
    device.features = features;
    for (const feature of service.offered) if (features.includes(feature)) device.send(offers[feature]);
  },

  app_version: () => {},
  agent: () => {},

  generate_support_code: (service, device) => {
    device.setCode(randomBytes(6).toString('hex'));
    device.tellCode();
  },

  clear_support_code: (service, device) => {
    device.setCode(null);
    device.tellCode();
  },

  check_pairing: (service, device) => {
    device.send({ type: 'pairing_status', pending: device.pairing ?? null, confirmed: false, failed: false });
  },

  confirm_pairing: (service, device, { request }) => {
    const confirmed = device.pairing?.request_id === request;
    if (confirmed) device.pairing = null;
    device.send({ type: 'pairing_status', pending: null, confirmed, failed: !confirmed });
  },

  presence: (service, device, { hosts }) => {
    device.send({ type: 'presence', online: hosts.filter((host) => service.online.includes(host)) });
  },
};

/// What the service can do more for an engine that knows the word.
const offers = {
  policy: { type: 'device_policy', unattended_default: false, unattended_allowed: true, require_signed_commands: true },
  earlyice: { type: 'early_ice' },
  prewarm: { type: 'prewarm' },
  renewagain: { type: 'renew_again' },
};

export async function openConnectionService({ deployment, state, controls, certificate }) {
  const address = new URL(deployment.service_config.signaling_url);
  const devices = new Map();
  const service = {
    labels: deployment.labels,
    online: state.online, // the data service tells it, too
    offered: Object.keys(offers),
    iceServers: [],
    holdFor: 60_000, // so long may a device that lost its connection come back for its sessions
    faults: newFaults(),
    lines: new Set(),
    received: [], // every message, until a test has asked for them
    pongs: [],
    ends: [],
    deviceOf: (host) => devices.get(host) ?? devices.set(host, new Device(host)).get(host),
    registered: () => [...devices.values()].filter(({ line }) => line),
  };
  service.sessions = new Sessions(service);

  const secure = createServer(certificate);
  secure.on('upgrade', (request, socket) => {
    const status = request.url === address.pathname ? service.faults.take('status') : 404;
    if (status) return socket.end(`HTTP/1.1 ${status} Refused\r\nContent-Length: 0\r\n\r\n`);
    service.lines.add(new Line(service, socket, request));
  });
  // In front of TLS, so that a test can hold a connection before it.
  const listeners = new Map();
  const open = (port) => {
    const listener = createTcpServer((socket) => {
      if (!service.faults.take('hang')) secure.emit('connection', socket);
    });
    listeners.set(port, listener);
    return listen(listener, port);
  };
  const close = (port) => void listeners.get(port)?.close();
  Object.assign(controls, connectionControls(service, { deployment, state, open, close, port: address.port }));
  await open(address.port);
}
