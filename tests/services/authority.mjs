// The identity authority: gives a device the ticket with which it proves itself to others.

import { publicKeyObject } from './keys.mjs';
import { verify } from 'node:crypto';
import { isStaff, personalAccountOf, userOf } from './people.mjs';
import { Refusal } from './refusal.mjs';
import { issueTicket, loginRecord, uuidText } from './tickets.mjs';

const refuseUnless = (condition, message) => {
  if (!condition) throw new Refusal(403, { message });
};

const isSame = (bytes, uuid) => Boolean(bytes) && uuidText(bytes) === uuid;

/// The key of the device that a proof names. Its signature covers the purpose, the time and the whole challenge.
function checkProof(state, { labels }, label, { challenge, issued_at, signature }) {
  const device_id = uuidText(challenge.device);
  const row = state.remote_device_enrollments.find((each) => each.device_id === device_id && !each.revoked_at);
  const isEnrolled = row?.connection_id === challenge.connection_id && row.generation === challenge.generation;
  refuseUnless(isEnrolled, 'The device is not enrolled so');
  refuseUnless(Math.abs(issued_at - Date.now() / 1000) < 30, 'The proof is too old');

  const time = Buffer.alloc(8);
  time.writeBigUInt64BE(BigInt(issued_at));
  const message = Buffer.concat([Buffer.from(label + '\0'), time, loginRecord(labels, challenge)]);
  const key = Buffer.from(row.public_key.slice(2), 'hex');
  refuseUnless(verify(null, message, publicKeyObject(key), Buffer.from(signature)), 'The signature does not fit');
  return key;
}

/// What a test wants to be wrong with the next ticket.
function takeMistake(state) {
  const mistake = state.ticketMistake ?? {};
  state.ticketMistake = undefined;
  return mistake;
}

function issue(state, { labels }, challenge, options) {
  const { nonce, ...mistake } = takeMistake(state);
  const identity = nonce ? { ...challenge, nonce } : challenge;
  return issueTicket(labels, { identity, ...options, ...mistake });
}

const answers = {
  'POST /v1/device-ticket': (state, { account }, proof, deployment) => {
    if (!account) throw new Refusal(401, { message: 'Sign in first' });
    const { challenge } = proof;
    const key = checkProof(state, deployment, deployment.labels.device_delegation_request, proof);
    const staff = isStaff(state, account);
    const personal = personalAccountOf(state, account)?.profile_id;
    const user = userOf(state, account);
    const isPersonal = isSame(challenge.profile, personal) && isSame(challenge.tenant, personal);
    const isMember = isSame(challenge.profile, user?.id) && isSame(challenge.tenant, user.organization_id);
    const isOurs = staff && isSame(challenge.profile, user.id) && !challenge.tenant;
    refuseUnless(isPersonal || isMember || isOurs, 'The device belongs to somebody else');
    const left = account.expires_at - Math.floor(Date.now() / 1000);
    return issue(state, deployment, challenge, { key, staff, seconds: Math.min(900, left) });
  },

  'POST /v1/startup-host-ticket': (state, request, { proof, public_key }, deployment) => {
    const key = checkProof(state, deployment, deployment.labels.unattended_startup_proof, proof);
    refuseUnless(key.equals(Buffer.from(public_key)), 'The key is not the one of the device');
    return issue(state, deployment, proof.challenge, { key, version: 2, seconds: 120 });
  },
};

export function answerAuthority(state, request, deployment) {
  const answer = answers[`${request.method} ${request.path}`];
  if (!answer) throw new Refusal(404, { message: 'Not found' });
  return answer(state, request, JSON.parse(request.body), deployment);
}
