// Personal accounts and their computers.

import { randomUUID } from 'node:crypto';
import { personalAccountOf } from './people.mjs';
import { Refusal } from './refusal.mjs';

export const reads = {
  remote_personal_account: (state, account) => {
    const personal = personalAccountOf(state, account);
    return personal ? [{ profile_id: personal.profile_id, display_name: personal.display_name }] : [];
  },

  remote_personal_devices: (state, account) => {
    const profile = personalAccountOf(state, account)?.profile_id;
    return state.remote_device_enrollments
      .map((enrollment) => ({ ...state.devices.find(({ id }) => id === enrollment.device_id), ...enrollment }))
      .filter((device) => device.profile_id && device.profile_id === profile && !device.revoked_at)
      .sort((a, b) => a.connection_id - b.connection_id);
  },
};

export const writes = {
  /// Asked twice, it gives the same account.
  remote_create_personal_account: (state, account, { requested_name }) => {
    if (!requested_name?.trim()) throw new Refusal(400, { code: '22023', message: 'Enter a name' });
    const personal = personalAccountOf(state, account) ?? { auth_user_id: account.id };
    if (!state.personal_accounts.includes(personal)) state.personal_accounts.push(personal);
    if (!personal.profile_id) Object.assign(personal, { profile_id: randomUUID(), display_name: requested_name });
    return personal.profile_id;
  },
};
