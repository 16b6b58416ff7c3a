// How tests steer the connection service, and what they can let go wrong there.

import { signedCommand } from './maintenance.mjs';
import { ticketOf } from './tickets.mjs';
import { frameOf } from './websocket.mjs';

export function newFaults() {
  let faults = [];
  let passing = Infinity; // so many messages go out before all others have to wait
  let waiting = [];

  const takeWhere = (fits) => {
    const fault = faults.find(fits);
    if (fault && --fault.times === 0) faults = faults.filter((other) => other !== fault);
    return fault;
  };

  return {
    add: (fault) => void faults.push({ times: 1, ...fault }),
    clear: () => void (faults = []),

    /// What a fault at the opening of a connection says, if one is due.
    take: (name) => takeWhere((fault) => fault[name] !== undefined)?.[name],

    /// Lets so many messages out, those that wait first.
    letPass(count) {
      passing = count;
      while (passing > 0 && waiting.length > 0) this.spoil(...waiting.shift());
    },
    waitingTypes: () => waiting.map(([{ type }]) => type),

    /// Hands a message on as the faults for its type want it.
    spoil(message, send) {
      if (passing === 0) return void waiting.push([message, send]);
      --passing;
      const fault = takeWhere(({ type }) => type === message.type);
      if (!fault) return send(message);
      if (fault.withhold) return;
      const spoiled = structuredClone(message);
      if (fault.alter) {
        const names = fault.alter.slice(0, -1);
        names.reduce((part, name) => part[name], spoiled)[fault.alter.at(-1)] ^= 1;
      }
      Object.assign(spoiled, fault.members);
      const deliver = () => {
        for (let i = 0; i < (fault.repeat ?? 1); ++i) send(spoiled);
      };
      if (fault.delay) setTimeout(deliver, fault.delay);
      else deliver();
    },
  };
}

export function connectionControls(service, { deployment, state, open, close, port: usualPort }) {
  /// The registered device, or without a number the newest connection.
  const websocketOf = (host) => (host ? service.deviceOf(host).line : [...service.lines].at(-1)).websocket;

  return {
    /// A fresh ticket of a device in seed.json, as the identity authority gives it to the person with that address.
    ticket: (options) => ticketOf(deployment, state, options),

    /// Everything that engines said since the last call.
    connection_messages: () => service.received.splice(0),

    /// The texts of the answers to pings, and how connections ended ("closed" with a close frame, or "lost"), since the
    /// last call.
    pongs: () => service.pongs.splice(0),
    ends: () => service.ends.splice(0),

    /// Spoils the next `times` openings ({"status": 503} or {"hang": true}: no TLS) or messages of a `type`: `withhold`,
    /// `delay` (milliseconds), `repeat`, `members` (other values), `alter` (the path to a number that changes by a bit).
    connection_fault: (fault) => service.faults.add(fault),

    /// Spoils nothing more.
    clear_connection_faults: () => service.faults.clear(),

    /// Lets the next `count` messages out and then none, until it is called again; without a number all.
    let_pass: ({ count }) => service.faults.letPass(count ?? Infinity),
    /// The types of the messages that wait.
    waiting_messages: () => service.faults.waitingTypes(),

    /// Whether anybody listens at the service's address, or at another `port`.
    connection_open: ({ open: wanted, port = usualPort }) => (wanted ? open(port) : close(port)),

    /// What the service offers to engines that know it: "policy", "earlyice", "prewarm", "renewagain".
    connection_offers: ({ features }) => void (service.offered = features),

    /// The servers in each relay lease.
    ice_servers: ({ servers }) => void (service.iceServers = servers),

    /// How many sessions there are, asked for or running.
    sessions: () => service.sessions.size,

    /// How long sessions wait for a device that lost its connection.
    hold_sessions: ({ milliseconds }) => void (service.holdFor = milliseconds),

    /// The request that `check_pairing` tells a device of.
    pairing: ({ host, prompt }) => void (service.deviceOf(host).pairing = prompt),

    /// A signed maintenance command for a registered device, to be sent with `say`: its `script`, and perhaps its `shell`,
    /// `seconds`, `id` and the terms of its signature.
    maintenance_command: ({ host, ...wishes }) => signedCommand(deployment, service.deviceOf(host).ticket, wishes),

    /// Sends any message, or any frame: its `opcode`, a `text` or a `size`, and whether it is `masked`.
    say: ({ host, message }) => websocketOf(host).sendText(JSON.stringify(message)),
    send_frame: ({ host, opcode, text = '', size = 0, masked, times = 1 }) => {
      const frame = frameOf(opcode, text.padEnd(size), { masked });
      for (let i = 0; i < times; ++i) websocketOf(host).sendFrame(frame);
    },

    hang_up: ({ host, code }) => websocketOf(host).close(code),
    cut: ({ host }) => websocketOf(host).cut(),
    fall_silent: ({ host }) => websocketOf(host).fallSilent(),
    stop_reading: ({ host }) => websocketOf(host).stopReading(),
  };
}
