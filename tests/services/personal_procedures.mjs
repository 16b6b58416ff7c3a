// Personal accounts and their computers.

import { personalAccountOf } from './people.mjs';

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
