// Maintenance commands as those who look after computers sign them. Written apart from the engine's own check, so that a
// mistake in the signed text shows.

import { createHash, randomBytes, randomUUID, sign } from 'node:crypto';
import { privateKey } from './keys.mjs';
import { uuidText } from './tickets.mjs';

const key = privateKey('Zelto Remote local agent');

/// A command for a registered device, with anything in it as the caller wants it.
export function signedCommand(deployment, { identity }, { script, shell = 'sh', seconds = 60, id = randomUUID(), ...terms }) {
  const now = Math.floor(Date.now() / 1000);
  const signed = {
    key_id: deployment.agent_key_id,
    device: uuidText(identity.device),
    connection_id: identity.connection_id,
    issued_at: now,
    expires_at: now + 600,
    nonce: randomBytes(32).toString('hex'),
    ...terms,
  };
  const lines = [
    deployment.labels.agent_command,
    id,
    signed.device,
    signed.connection_id,
    shell,
    seconds,
    createHash('sha256').update(script).digest('hex'),
    signed.issued_at,
    signed.expires_at,
    signed.nonce,
  ];
  signed.signature = sign(null, Buffer.from(lines.join('\n')), key).toString('hex');
  return { id, shell, script, timeout_seconds: seconds, signed };
}
