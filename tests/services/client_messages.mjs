// Every message of an engine, to the letter: its members, their order and their form.

const number = (least, most) => (value) => Number.isInteger(value) && value >= least && value <= most;
const connectionId = number(0, 4_294_967_295);
const text = (value) => typeof value === 'string';
const flag = (value) => typeof value === 'boolean';
const uuid = (value) => text(value) && /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(value);
const list = (form, length) => (value) =>
  Array.isArray(value) && (length === undefined || value.length === length) && value.every(form);
const bytes = (length) => list(number(0, 255), length);
const maybe = (form) => (value) => value === null || form(value);
const record = (members) => (value) =>
  value !== null &&
  typeof value === 'object' &&
  Object.keys(value).join() === Object.keys(members).join() &&
  Object.entries(members).every(([name, form]) => form(value[name]));

const hello = record({
  role: (value) => ['controller', 'host'].includes(value),
  ephemeral: bytes(32),
  dtls_fingerprint: bytes(32),
  signature: bytes(64),
});
const signal = (value) =>
  record({ kind: text, value: value?.kind === 'identity' ? hello : text })(value) &&
  ['identity', 'offer', 'answer', 'ice'].includes(value.kind);
const agentResult = record({ id: uuid, exit_code: number(-2_147_483_648, 2_147_483_647), output: text });

const forms = {
  authenticate_device: { token: text, device: uuid },
  prove_device: { signature: bytes() },
  renew: { token: text },
  request: { host: connectionId },
  request_with_code: { host: connectionId, code: text },
  request_unattended: { host: connectionId },
  configure_unattended: { enabled: flag },
  configure_support_host: { enabled: flag },
  generate_support_code: {},
  clear_support_code: {},
  check_pairing: {},
  confirm_pairing: { request: uuid },
  decide: { session: uuid, accept: flag },
  signal: { session: uuid, payload: signal },
  close: { session: uuid },
  ice: { session: uuid },
  restart: { session: uuid },
  renewal_failed: { session: uuid },
  presence: { hosts: list(connectionId) },
  capabilities: { features: list(text) },
  invite: { session: uuid, user: maybe(uuid), device: maybe(connectionId), control: flag },
  join_session: { invitation: uuid },
  switch_sides: { session: uuid },
  agent: { inventory: maybe(text), result: maybe(agentResult) },
  resume: { session: uuid },
  app_version: { version: text, platform: text },
};

/// Nothing when the text is no message, or not written as the engine writes it.
export function readClientMessage(content) {
  try {
    const message = JSON.parse(content);
    const isSound = record({ type: text, ...forms[message.type] })(message) && Object.hasOwn(forms, message.type);
    return isSound && JSON.stringify(message) === content ? message : undefined;
  } catch {
    return undefined;
  }
}

const ticketForm = record({
  version: number(0, 65_535),
  identity: record({
    nonce: bytes(32),
    device: bytes(16),
    profile: bytes(16),
    tenant: maybe(bytes(16)),
    connection_id: number(100_000_000, 999_999_999),
    generation: number(1, Number.MAX_SAFE_INTEGER),
  }),
  public_key: bytes(32),
  staff: flag,
  issued_at: number(0, Number.MAX_SAFE_INTEGER),
  expires_at: number(0, Number.MAX_SAFE_INTEGER),
  signature: bytes(64),
});

/// The ticket in a token: base64url without padding, at most 4,096 bytes of JSON.
export function readToken(token) {
  try {
    const json = Buffer.from(token, 'base64url');
    const ticket = JSON.parse(json);
    const isSound = json.length <= 4096 && json.toString('base64url') === token && ticketForm(ticket);
    return isSound ? ticket : undefined;
  } catch {
    return undefined;
  }
}
