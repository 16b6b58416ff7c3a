// The computers of a company: groups, names, favourites, presence, sessions and their notes.

import { companyOf, administeredCompanyOf, userOf } from './people.mjs';
import { Refusal } from './refusal.mjs';
import { find, insert, now, only, remove } from './rows.mjs';

const devicesOf = (state, account, tenant) => {
  const { organization_id } = companyOf(state, account, tenant);
  return state.devices
    .filter((device) => device.organization_id === organization_id)
    .map((device) => ({
      ...device,
      ...state.remote_device_enrollments.find((row) => row.device_id === device.id),
      device_id: device.id,
    }));
};

const deviceOf = (state, account, tenant, device) => {
  const { organization_id } = administeredCompanyOf(state, account, tenant);
  return find(state.devices, { id: device, organization_id });
};

const groupOf = (state, account, tenant, group) => {
  administeredCompanyOf(state, account, tenant);
  return find(state.groups, { tenant_id: tenant, id: group });
};

export const reads = {
  remote_saas_groups: (state, account, { tenant }) => {
    const devices = devicesOf(state, account, tenant);
    return state.groups
      .filter(({ tenant_id }) => tenant_id === tenant)
      .map(({ id, name, technicians }) => ({
        group_id: id,
        name,
        devices: devices.filter(({ group_id }) => group_id === id).length,
        technicians,
      }));
  },

  remote_saas_devices: (state, account, { tenant, in_group, search }) =>
    devicesOf(state, account, tenant)
      .filter(
        ({ group_id, name }) =>
          (!in_group || group_id === in_group) && (!search || name.toLowerCase().includes(search.toLowerCase())),
      )
      .map((device) => ({
        ...only(device, 'device_id', 'name', 'os', 'group_id'),
        group_name: state.groups.find(({ id }) => id === device.group_id)?.name ?? null,
        ...only(device, 'connection_id', 'generation', 'enrolled_at'),
        revoked: Boolean(device.revoked_at),
        added_via: device.added_via ?? 'app',
      })),

  remote_saas_device_presence: (state, account, { tenant }) =>
    devicesOf(state, account, tenant).map((device) => ({
      ...only(device, 'device_id', 'connection_id'),
      status: state.online.includes(device.connection_id) ? 'online' : 'offline',
      last_seen: null,
      online_since: null,
      checked_at: now(),
    })),

  remote_saas_favorites: (state, account, { tenant }) => {
    const { id } = userOf(state, account);
    return devicesOf(state, account, tenant)
      .map(({ device_id }) => state.favorites.find((row) => row.device_id === device_id && row.user_id === id))
      .filter(Boolean)
      .map((row) => only(row, 'device_id', 'created_at'));
  },

  remote_saas_recent_devices: (state, account, { tenant, max_count }) =>
    sessionsOf(state, account, tenant)
      .map(({ device_id, started_at }) => ({ device_id, last_connected_at: started_at }))
      .slice(-max_count)
      .reverse(),

  remote_saas_session_report: (state, account, { tenant, from_at, to_at, technician, device }) =>
    sessionsOf(state, account, tenant).filter(
      (session) =>
        (!from_at || session.started_at >= from_at) &&
        (!to_at || session.started_at <= to_at) &&
        (!technician || session.technician_id === technician) &&
        (!device || session.device_id === device),
    ),
};

function sessionsOf(state, account, tenant) {
  const devices = devicesOf(state, account, tenant).map(({ device_id }) => device_id);
  return state.sessions.filter(({ device_id }) => devices.includes(device_id));
}

export const writes = {
  remote_saas_session_note: (state, account, { tenant, note, session, connection }) => {
    const found = sessionsOf(state, account, tenant).findLast(
      ({ session_id, connection_id }) => session_id === session || connection_id === connection,
    );
    if (!found) throw new Refusal(404, { code: 'P0002', message: 'There is no such session' });
    found.note = note;
    return found.session_id;
  },

  remote_saas_move_device: (state, account, { tenant, device, to_group }) => {
    if (to_group) groupOf(state, account, tenant, to_group);
    deviceOf(state, account, tenant, device).group_id = to_group;
    return true;
  },

  remote_saas_remove_device: (state, account, { tenant, device }) => {
    deviceOf(state, account, tenant, device);
    remove(state.remote_device_enrollments, { device_id: device });
    return remove(state.devices, { id: device });
  },

  remote_saas_rename_device: (state, account, { tenant, device, device_name }) =>
    (deviceOf(state, account, tenant, device).name = device_name),

  remote_saas_set_favorite: (state, account, { tenant, device, favorite }) => {
    const row = {
      user_id: userOf(state, account)?.id,
      device_id: find(devicesOf(state, account, tenant), { id: device }).id,
    };
    remove(state.favorites, row);
    if (favorite) state.favorites.push({ ...row, created_at: now() });
    return favorite;
  },

  remote_saas_create_group: (state, account, { tenant, group_name }) => {
    administeredCompanyOf(state, account, tenant);
    return insert(state.groups, { tenant_id: tenant, name: group_name, technicians: [] }).id;
  },

  remote_saas_rename_group: (state, account, { tenant, target, group_name }) => {
    groupOf(state, account, tenant, target).name = group_name;
    return true;
  },

  remote_saas_delete_group: (state, account, { tenant, target }) => {
    groupOf(state, account, tenant, target);
    for (const device of state.devices) if (device.group_id === target) device.group_id = null;
    return remove(state.groups, { id: target });
  },

  remote_saas_set_group_access: (state, account, { tenant, target, technicians }) =>
    (groupOf(state, account, tenant, target).technicians = technicians).length,
};
