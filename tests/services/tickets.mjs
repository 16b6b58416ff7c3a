// Device tickets and the byte strings that stand behind their signatures. Written apart from the engine's own, so that a
// mistake in the layout shows.

import { createHash, createPublicKey, randomBytes, sign, verify } from 'node:crypto';
import { privateKey, publicKey, publicKeyObject } from './keys.mjs';
import { isStaff } from './people.mjs';

const authority = privateKey('Zelto Remote local identity authority');
const authorityPublic = createPublicKey(authority);

export const uuidBytes = (uuid) => [...Buffer.from(uuid.replaceAll('-', ''), 'hex')];

export function uuidText(bytes) {
  return Buffer.from(bytes).toString('hex').replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

const unsigned = (size, value) => {
  const bytes = Buffer.alloc(8);
  bytes.writeBigUInt64BE(BigInt(value));
  return bytes.subarray(8 - size);
};

/// What a device signs to log in: 131 bytes.
export function loginRecord(labels, challenge) {
  return Buffer.concat([
    Buffer.from(labels.enrolled_device_login + '\0'),
    Buffer.from(challenge.nonce),
    Buffer.from(challenge.device),
    Buffer.from(challenge.profile),
    Buffer.from([challenge.tenant ? 1 : 0]),
    Buffer.from(challenge.tenant ?? Array(16).fill(0)),
    unsigned(4, challenge.connection_id),
    unsigned(8, challenge.generation),
  ]);
}

/// What the identity authority signs: 233 bytes.
function transcript(labels, ticket) {
  return Buffer.concat([
    Buffer.from(labels.delegated_identity + '\0'),
    unsigned(2, ticket.version),
    loginRecord(labels, ticket.identity),
    Buffer.from(ticket.public_key),
    Buffer.from([ticket.staff ? 1 : 0]),
    unsigned(8, ticket.issued_at),
    unsigned(8, ticket.expires_at),
  ]);
}

const sha256 = (...parts) => createHash('sha256').update(Buffer.concat(parts)).digest();

/// What a peer signs in its hello: 185 bytes. `accepted` is the message that brought the two together.
export function helloMessage(labels, accepted, hello) {
  const tickets = [accepted.controller_identity, accepted.host_identity];
  const digests = tickets.map((ticket) => sha256(transcript(labels, ticket), Buffer.from(ticket.signature)));
  const opening = Buffer.from([...Buffer.from(labels.attended_session + '\0'), ...uuidBytes(accepted.session)]);
  return Buffer.concat([
    Buffer.from(labels.control + '\0'),
    sha256(opening, Buffer.from(accepted.nonce), ...digests),
    ...tickets.map((ticket) => Buffer.from(ticket.public_key)),
    Buffer.from([hello.role === 'host' ? 1 : 0]),
    Buffer.from(hello.ephemeral),
    Buffer.from(hello.dtls_fingerprint),
  ]);
}

export function isSignedBy(key, bytes, signature) {
  return signature.length === 64 && verify(null, bytes, publicKeyObject(Buffer.from(key)), Buffer.from(signature));
}

/// A ticket as the identity authority issues it: `identity` is whom it names, `key` the device's public key.
export function issueTicket(labels, { identity, key, staff = false, version = 1, seconds = 900 }) {
  const now = Math.floor(Date.now() / 1000);
  const ticket = { version, identity, public_key: [...key], staff, issued_at: now, expires_at: now + seconds };
  return { ...ticket, signature: [...sign(null, transcript(labels, ticket), authority)] };
}

/// Why a ticket cannot be accepted now, or nothing.
export function faultOf(labels, ticket) {
  const now = Date.now() / 1000;
  if (!verify(null, transcript(labels, ticket), authorityPublic, Buffer.from(ticket.signature))) return 'signature';
  const longest = ticket.version === 1 ? 900 : 120;
  if (ticket.issued_at > now + 5 || ticket.expires_at <= now) return 'time';
  if (ticket.expires_at - ticket.issued_at > longest) return 'lifetime';
  if (ticket.staff === (ticket.identity.tenant !== null)) return 'tenant';
  return undefined;
}

/// The ticket of a device in seed.json for the person with that address, who has a right to it.
export function ticketOf(deployment, state, { device: name, email, ...options }) {
  const device = state.devices.find((each) => each.name === name);
  const enrollment = state.remote_device_enrollments.find((each) => each.device_id === device.id);
  const account = state.accounts.find((each) => each.email === email);
  const staff = account !== undefined && isStaff(state, account);
  const user = state.users.find((each) =>
    account ? each.auth_user_id === account.id : each.organization_id === device.organization_id,
  );
  const profile = device.profile_id ?? user.id;
  const tenant = device.profile_id ?? device.organization_id;
  const identity = {
    nonce: [...randomBytes(32)],
    device: uuidBytes(device.id),
    profile: uuidBytes(profile),
    tenant: staff ? null : uuidBytes(tenant),
    connection_id: enrollment.connection_id,
    generation: enrollment.generation,
  };
  const key = publicKey(`Zelto Remote local device ${name}`);
  return issueTicket(deployment.labels, { identity, key, staff, ...options });
}
