// Ed25519 keys that anybody can make again from their label. They guard nothing but this computer's loopback.

import { createHash, createPrivateKey, createPublicKey } from 'node:crypto';

const beforeSeed = Buffer.from('302e020100300506032b657004220420', 'hex'); // PKCS #8
const bytesBeforePublicKey = 12; // SPKI

export function privateKey(label) {
  const seed = createHash('sha256').update(label).digest();
  return createPrivateKey({ key: Buffer.concat([beforeSeed, seed]), format: 'der', type: 'pkcs8' });
}

export function publicKey(label) {
  return createPublicKey(privateKey(label)).export({ format: 'der', type: 'spki' }).subarray(bytesBeforePublicKey);
}
