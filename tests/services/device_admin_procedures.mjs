// The device administration. Its refusals name their reason in the hint.

import { isStaff, userOf } from './people.mjs';
import { Refusal } from './refusal.mjs';
import { insert, now, remove } from './rows.mjs';

const refuse = (status, hint, message) => {
  throw new Refusal(status, { hint, message });
};

const mayAdminister = (state, account, { organization_id }) => {
  const user = userOf(state, account);
  const tenant = state.tenants.find((row) => row.organization_id === organization_id);
  const role = state.members.find((row) => row.tenant_id === tenant?.tenant_id && row.user_id === user?.id)?.role;
  return isStaff(state, account) || ['admin', 'owner'].includes(role);
};

function describe(state, account, device) {
  const { connection_id, enrolled_at } =
    state.remote_device_enrollments.find((row) => row.device_id === device.id) ?? {};
  const setting = device.unattended_setting ?? 'default';
  return {
    device_id: device.id,
    connection_id,
    name: device.name,
    os: device.os,
    company_id: device.organization_id,
    company_name: state.organizations.find(({ id }) => id === device.organization_id)?.name,
    group_id: device.group_id,
    group_name: state.groups.find(({ id }) => id === device.group_id)?.name,
    note: device.note,
    favorite: state.favorites.some((row) => row.device_id === device.id && row.user_id === userOf(state, account)?.id),
    unattended_setting: setting,
    unattended_default: true,
    unattended_allowed: setting !== 'off',
    status: state.online.includes(connection_id) ? 'online' : 'offline',
    enrolled_at,
    updated_at: (device.updated_at ??= now()),
    can_admin: mayAdminister(state, account, device),
  };
}

function administered(state, account, id) {
  const device =
    state.devices.find((row) => row.id === id) ?? refuse(404, 'device_not_found', 'This device does not exist');
  if (!mayAdminister(state, account, device)) refuse(403, 'not_admin', 'Only administrators can change devices');
  return device;
}

const change = (state, account, id, members) =>
  describe(state, account, Object.assign(administered(state, account, id), members, { updated_at: now() }));

export const reads = {
  remote_admin_devices: (state, account, { company, search }) =>
    state.devices
      .filter((device) => mayAdminister(state, account, device))
      .filter(
        ({ organization_id, name }) =>
          (!company || organization_id === company) && (!search || name.toLowerCase().includes(search.toLowerCase())),
      )
      .map((device) => describe(state, account, device)),

  remote_admin_unattended_grants: (state, account, { device }) => {
    administered(state, account, device);
    return state.grants
      .filter((grant) => grant.device_id === device)
      .map(({ user_id, granted_by, granted_at }) => ({ user_id, granted_by, granted_at, source: 'grant' }));
  },
};

export const writes = {
  remote_admin_move_device: (state, account, { device, group_id, group_name }) => {
    const { organization_id } = administered(state, account, device);
    const tenant_id = state.tenants.find((row) => row.organization_id === organization_id)?.tenant_id;
    const byName = () => state.groups.find((row) => row.tenant_id === tenant_id && row.name === group_name);
    if (group_name) group_id = (byName() ?? insert(state.groups, { tenant_id, name: group_name, technicians: [] })).id;
    return change(state, account, device, { group_id });
  },

  remote_admin_rename_device: (state, account, { device, device_name, expected_update }) => {
    const { updated_at } = administered(state, account, device);
    if (expected_update && expected_update !== updated_at) refuse(409, 'changed', 'The device was changed meanwhile');
    return change(state, account, device, { name: device_name });
  },

  remote_admin_set_device_note: (state, account, { device, note }) => change(state, account, device, { note }),

  remote_admin_set_device_unattended: (state, account, { device, setting }) =>
    change(state, account, device, { unattended_setting: setting }),

  remote_admin_remove_device: (state, account, { device, confirm_connection_id }) => {
    const { id } = administered(state, account, device);
    const { connection_id } = state.remote_device_enrollments.find((row) => row.device_id === id) ?? {};
    if (connection_id !== confirm_connection_id) refuse(400, 'confirm_mismatch', 'The ID does not match');
    remove(state.remote_device_enrollments, { device_id: id });
    return { removed: remove(state.devices, { id }), device_id: id, connection_id };
  },

  remote_admin_set_device_favorite: (state, account, { device, favorite }) => {
    const row = { user_id: userOf(state, account)?.id, device_id: administered(state, account, device).id };
    remove(state.favorites, row);
    if (favorite) state.favorites.push({ ...row, created_at: now() });
    return favorite;
  },

  remote_admin_set_unattended_grant: (state, account, { device, user, granted }) => {
    const row = { user_id: user, device_id: administered(state, account, device).id };
    remove(state.grants, row);
    if (granted) state.grants.push({ ...row, granted_by: userOf(state, account)?.id, granted_at: now() });
    return granted;
  },
};
