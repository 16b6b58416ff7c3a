// Who people are for the data service.

export const userOf = (state, account) => state.users.find((user) => user.auth_user_id === account.id && user.is_active);

export const organizationOf = (state, account) => userOf(state, account)?.organization_id ?? undefined;

export function isStaff(state, account) {
  const user = userOf(state, account);
  return account.aal === 'aal2' && user !== undefined && !user.organization_id && ['admin', 'agent'].includes(user.role);
}

export const personalAccountOf = (state, account) =>
  state.personal_accounts.find((personal) => personal.auth_user_id === account.id);
