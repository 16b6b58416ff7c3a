// Ed25519 keys that anybody can make again from their label. They guard nothing but this computer's loopback.

import { createHash, createPrivateKey, createPublicKey } from 'node:crypto';

const beforeSeed = Buffer.from('302e020100300506032b657004220420', 'hex'); // PKCS #8
const beforePublicKey = Buffer.from('302a300506032b6570032100', 'hex'); // SPKI

export function privateKey(label) {
  const seed = createHash('sha256').update(label).digest();
  return createPrivateKey({ key: Buffer.concat([beforeSeed, seed]), format: 'der', type: 'pkcs8' });
}

export function publicKey(label) {
  return createPublicKey(privateKey(label)).export({ format: 'der', type: 'spki' }).subarray(beforePublicKey.length);
}

/// For checking signatures with a key that came as 32 bytes.
export const publicKeyObject = (bytes) =>
  createPublicKey({ key: Buffer.concat([beforePublicKey, bytes]), format: 'der', type: 'spki' });
