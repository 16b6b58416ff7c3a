// What the operator's staff does for the companies that it serves.

import { requireStaff } from './people.mjs';
import { Refusal } from './refusal.mjs';
import { find, inDays, insert, now, only } from './rows.mjs';

const companies = (state) => state.organizations.map(({ id, name }) => ({ client_id: id, client_name: name }));

function staffOnly(procedures) {
  return Object.fromEntries(
    Object.entries(procedures).map(([name, procedure]) => [
      name,
      (state, account, ...rest) => (requireStaff(state, account), procedure(state, account, ...rest)),
    ]),
  );
}

export const reads = staffOnly({ remote_enrollment_companies: companies });

export const writes = staffOnly({
  remote_ticket_note: (state, account, { ticket, note, remote_id }) => {
    const found = find(state.tickets, { ticket_number: ticket.trim() });
    found.notes.push({ note, remote_id });
    return only(found, 'ticket_number', 'title');
  },

  remote_rollout_tokens: (state, account, { target_client }) =>
    state.rollout_tokens
      .filter((token) => token.client === target_client)
      .map((token) => only(token, 'id', 'label', 'created_at', 'expires_at', 'max_uses', 'uses', 'revoked_at')),

  remote_create_rollout_token: (state, account, { target_client, token_label, valid_days, computers }, deployment) => {
    const row = { client: target_client, label: token_label, created_at: now(), expires_at: inDays(valid_days) };
    const { id } = insert(state.rollout_tokens, { ...row, max_uses: computers, uses: 0 });
    return deployment.token_prefix + id.replaceAll('-', '');
  },

  remote_revoke_rollout_token: (state, account, { token_id }) => {
    const token = state.rollout_tokens.find(({ id, revoked_at }) => id === token_id && !revoked_at);
    if (token) token.revoked_at = now();
    return Boolean(token);
  },

  remote_save_connected_device: (state, account, { target_connection_id, device_name, target_client }) => {
    const { device_id } = find(state.remote_device_enrollments, { connection_id: target_connection_id });
    Object.assign(find(state.devices, { id: device_id }), { name: device_name, organization_id: target_client });
    return { saved: true, device_id };
  },

  remote_staff_device_settings: (state, account, { target, expected_update, device_name, target_client }) => {
    const device = find(state.devices, { id: target });
    device.updated_at ??= now();
    if (device_name !== null || target_client !== null) {
      if (expected_update !== device.updated_at)
        throw new Refusal(409, { code: '40001', message: 'Changed meanwhile' });
      if (device_name !== null) device.name = device_name;
      if (target_client !== null) device.organization_id = find(state.organizations, { id: target_client }).id;
      device.updated_at = now();
    }
    const { name, updated_at, organization_id } = device;
    return { name, updated_at, current_company: organization_id ?? '', companies: companies(state) };
  },
});
