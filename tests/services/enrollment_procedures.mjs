// How computers become known: as a personal device, as one of a company, or for a single session of help.

import { randomInt, verify } from 'node:crypto';
import { publicKeyObject } from './keys.mjs';
import { companyOf, personalAccountOf, requireStaff } from './people.mjs';
import { Refusal } from './refusal.mjs';
import { find, insert, now } from './rows.mjs';

/// The company whose token a computer brings, if it lets one more in.
function admit(state, token, deployment) {
  const hasToken = ({ id }) => token === deployment.token_prefix + id.replaceAll('-', '');
  const link = [...state.rollout_tokens, ...state.deploy_links].find(hasToken);
  if (!link || link.revoked_at || Date.parse(link.expires_at) <= Date.now() || link.uses >= link.max_uses) {
    throw new Refusal(403, { code: '42501', message: 'The deploy link is not valid' });
  }
  link.uses += 1;
  return link.client ?? find(state.tenants, { tenant_id: link.tenant_id }).organization_id;
}

/// Ties a device to a key, unless one is in force. Its number stays, its generation counts on.
export function enroll(state, device, key) {
  if (!/^\\x[0-9a-f]{64}$/.test(key)) throw new Refusal(400, { code: '22023', message: 'Invalid device key' });
  const before = state.remote_device_enrollments.find((row) => row.device_id === device.id);
  if (before && !before.revoked_at) throw new Refusal(409, { code: '23505', message: 'The device has a key already' });
  const row = before ?? { device_id: device.id, connection_id: randomInt(400_000_000, 1_000_000_000), generation: 0 };
  if (!before) state.remote_device_enrollments.push(row);
  return Object.assign(row, { generation: row.generation + 1, public_key: key, revoked_at: null, enrolled_at: now() });
}

const findKey = (state, key) =>
  state.remote_device_enrollments.find((row) => row.public_key === key && !row.revoked_at);

export const writes = {
  /// A computer that its person registers again keeps its number.
  remote_register_personal_device: (state, account, { device_name, device_os, key_material }) => {
    const { profile_id } = find(state.personal_accounts, { auth_user_id: account.id });
    const before = findKey(state, key_material);
    const known = before && state.devices.find((row) => row.id === before.device_id && row.profile_id === profile_id);
    if (known) {
      known.name = device_name;
      return before.connection_id;
    }
    const device = insert(state.devices, { name: device_name, os: device_os, profile_id });
    return enroll(state, device, key_material).connection_id;
  },

  remote_enroll_device: (state, account, { target, key_material }) => {
    requireStaff(state, account);
    return [enroll(state, find(state.devices, { id: target }), key_material)];
  },

  remote_add_device: (state, account, { target_client, device_name, device_os }) => {
    requireStaff(state, account);
    const { id } = find(state.organizations, { id: target_client });
    return insert(state.devices, { name: device_name, os: device_os, organization_id: id }).id;
  },

  remote_saas_add_this_device: (state, account, { tenant, device_name, device_os, key_material, in_group }) => {
    const { organization_id } = companyOf(state, account, tenant);
    const device = insert(state.devices, { name: device_name, os: device_os, organization_id, group_id: in_group });
    const { connection_id, generation } = enroll(state, device, key_material);
    const profile = state.users.find((user) => user.auth_user_id === account.id).id;
    return [{ device_id: device.id, connection_id, generation, profile, tenant_org: organization_id }];
  },

  remote_quick_phone_claim: (state, account, { connection }) => {
    const phone = state.remote_device_enrollments.find((row) => row.connection_id === connection);
    const device = state.devices.find(({ id }) => id === phone?.device_id);
    if (!device || device.organization_id || device.profile_id) return false;
    device.profile_id = personalAccountOf(state, account)?.profile_id;
    return Boolean(device.profile_id);
  },
};

export const reads = {
  remote_device_tenant: (state, account, { target }) => {
    requireStaff(state, account);
    return find(state.devices, { id: target }).organization_id ?? null;
  },
};

/// Computers speak for themselves here, so that the key that everybody has is enough.
export const open = {
  /// A computer that was let in before keeps its number and uses nothing up: its set-up may have been stopped.
  remote_enroll_with_token: (state, account, { token, device_name, device_os, key_material }, deployment) => {
    const known = findKey(state, key_material);
    const device = known
      ? find(state.devices, { id: known.device_id })
      : insert(state.devices, {
          name: device_name,
          os: device_os,
          organization_id: admit(state, token, deployment),
        });
    const { connection_id, generation } = known ?? enroll(state, device, key_material);
    const { id: profile } = find(state.users, { organization_id: device.organization_id });
    return [{ device_id: device.id, connection_id, generation, profile, tenant: device.organization_id }];
  },

  /// A key keeps its number. As soon as the device belongs to somebody, it may register for them.
  remote_quick_phone_register: (state, account, { device_name, key_material }) => {
    const row =
      findKey(state, key_material) ??
      enroll(state, insert(state.devices, { name: device_name, os: 'windows' }), key_material);
    const { profile_id: profile } = find(state.devices, { id: row.device_id });
    const { connection_id, device_id, generation } = row;
    return [profile ? { connection_id, device_id, generation, profile, tenant: profile } : { connection_id }];
  },

  remote_device_self_remove: (
    state,
    account,
    { device, connection, key_generation, issued_at, signature },
    deployment,
  ) => {
    const row = state.remote_device_enrollments.find((other) => other.device_id === device);
    if (row?.connection_id !== connection || row.generation !== key_generation || row.revoked_at) return false;
    const text = [deployment.labels.self_removal, device, connection, key_generation, issued_at].join('\n');
    const key = publicKeyObject(Buffer.from(row.public_key.slice(2), 'hex'));
    if (!verify(null, Buffer.from(text), key, Buffer.from(signature.slice(2), 'hex'))) {
      throw new Refusal(403, { code: '42501', message: 'The signature does not fit the device' });
    }
    row.revoked_at = now();
    return true;
  },
};
