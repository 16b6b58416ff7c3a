// Who people are for the data service, and what they may do in which company.

import { Refusal } from './refusal.mjs';

export const userOf = (state, account) =>
  state.users.find((user) => user.auth_user_id === account.id && user.is_active);

export const organizationOf = (state, account) => userOf(state, account)?.organization_id ?? undefined;

export const personalAccountOf = (state, account) =>
  state.personal_accounts.find((personal) => personal.auth_user_id === account.id);

export function isStaff(state, account) {
  const user = userOf(state, account);
  return (
    account.aal === 'aal2' && user !== undefined && !user.organization_id && ['admin', 'agent'].includes(user.role)
  );
}

export function requireStaff(state, account) {
  if (!isStaff(state, account)) throw new Refusal(403, { code: '42501', message: 'Only for staff' });
}

/// The person's company of that id, with the role that the person has there.
export function companyOf(state, account, tenant) {
  const member = state.members.find(
    ({ tenant_id, user_id }) => tenant_id === tenant && user_id === userOf(state, account)?.id,
  );
  if (!member) throw new Refusal(403, { code: '42501', message: 'You are not a member of this company' });
  return { ...state.tenants.find(({ tenant_id }) => tenant_id === tenant), role: member.role };
}

/// The same for those who may change it.
export function administeredCompanyOf(state, account, tenant) {
  const company = companyOf(state, account, tenant);
  if (!['admin', 'owner'].includes(company.role)) {
    throw new Refusal(403, { code: '42501', message: 'Only administrators can do this' });
  }
  return company;
}
