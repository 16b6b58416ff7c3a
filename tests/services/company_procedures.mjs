// Companies and the people in them.

import { randomUUID } from 'node:crypto';
import { administeredCompanyOf, companyOf, userOf } from './people.mjs';
import { Refusal } from './refusal.mjs';
import { find, inDays, insert, now, only, remove } from './rows.mjs';

const aboutTenant = ['tenant_id', 'organization_id', 'name', 'slug', 'role', 'plan', 'status', 'trial_ends_at'];
const aboutInvite = [
  'id',
  'email',
  'role',
  'created_at',
  'expires_at',
  'mail_state',
  'mail_sent_at',
  'mail_locale',
  'mail_sends',
];
const aboutLink = ['id', 'label', 'group_id', 'created_at', 'expires_at', 'max_uses', 'uses', 'revoked_at'];

const rowsOf = (table, tenant, keys) =>
  table.filter((row) => row.tenant_id === tenant).map((row) => only(row, ...keys));

export const reads = {
  remote_my_company_administration: (state, account) =>
    state.members
      .filter(({ user_id, role }) => user_id === userOf(state, account)?.id && ['admin', 'owner'].includes(role))
      .map(({ tenant_id }) => find(state.tenants, { tenant_id }))
      .map(({ organization_id, name }) => ({ company_id: organization_id, company_name: name })),

  remote_saas_my_tenants: (state, account) =>
    state.members
      .filter(({ user_id }) => user_id === userOf(state, account)?.id)
      .map(({ tenant_id }) => only(companyOf(state, account, tenant_id), ...aboutTenant)),

  remote_saas_members: (state, account, { tenant }) => {
    companyOf(state, account, tenant);
    return state.members
      .filter(({ tenant_id }) => tenant_id === tenant)
      .map(({ user_id, role, created_at }) => {
        const { name, auth_user_id } = find(state.users, { id: user_id });
        const { email } = find(state.accounts, { id: auth_user_id });
        return { user_id, name, email, role, created_at };
      });
  },

  remote_saas_invites: (state, account, { tenant }) => {
    administeredCompanyOf(state, account, tenant);
    return rowsOf(state.invites, tenant, aboutInvite);
  },

  remote_saas_deploy_links: (state, account, { tenant }) => {
    administeredCompanyOf(state, account, tenant);
    return rowsOf(state.deploy_links, tenant, aboutLink);
  },

  remote_saas_terms_status: (state, account, { tenant }) => ({ accepted: Boolean(companyOf(state, account, tenant)) }),

  remote_saas_tenant_overview: (state, account, { tenant }) => {
    const { organization_id, name, plan } = companyOf(state, account, tenant);
    const devices = state.devices.filter((device) => device.organization_id === organization_id).length;
    return { name, plan, devices, members: rowsOf(state.members, tenant, ['user_id']).length };
  },
};

/// For people who are about to sign in.
export const open = {
  remote_saas_sign_in_options: (state, _, { identifier }) => {
    const account = state.accounts.find(({ email }) => email === identifier);
    if (!account) return [];
    const company = state.organizations.find(({ id }) => id === userOf(state, account)?.organization_id);
    return [{ company: company?.name ?? null, methods: ['keycloak'], require_mfa: account.factors.length > 0 }];
  },
};

/// Sending is all that happens to a mail here.
const mailed = (invite, locale) =>
  Object.assign(invite, {
    mail_state: 'sent',
    mail_sent_at: now(),
    mail_locale: locale,
    mail_sends: (invite.mail_sends ?? 0) + 1,
  });

export const writes = {
  remote_saas_signup: (state, account, { accept_terms, company_name }) => {
    if (!accept_terms) throw new Refusal(400, { code: '22023', message: 'Accept the terms first' });
    if (organizationTaken(state, account))
      throw new Refusal(409, { code: '23505', message: 'You already have a company' });
    const organization = insert(state.organizations, { name: company_name, is_active: true });
    const user =
      userOf(state, account) ?? insert(state.users, { auth_user_id: account.id, is_active: true, name: account.email });
    Object.assign(user, { organization_id: organization.id, role: 'admin' });
    const tenant = {
      tenant_id: randomUUID(),
      organization_id: organization.id,
      name: company_name,
      slug: company_name.toLowerCase().replace(/[^a-z0-9]+/g, '-'),
      plan: 'trial',
      status: 'active',
      trial_ends_at: inDays(14),
    };
    state.tenants.push(tenant);
    state.members.push({ tenant_id: tenant.tenant_id, user_id: user.id, role: 'owner', created_at: now() });
    return only(tenant, 'tenant_id', 'organization_id', 'slug', 'plan', 'status', 'trial_ends_at');
  },

  remote_saas_rename_tenant: (state, account, { tenant, company_name }) => {
    administeredCompanyOf(state, account, tenant);
    return (find(state.tenants, { tenant_id: tenant }).name = company_name);
  },

  remote_saas_delete_company: (state, account, { tenant, confirm_name }) => {
    const { role, name, organization_id } = administeredCompanyOf(state, account, tenant);
    if (role !== 'owner') throw new Refusal(403, { code: '42501', message: 'Only the owner can delete a company' });
    if (name !== confirm_name) throw new Refusal(400, { code: '22023', message: 'The name does not match' });
    remove(state.tenants, { tenant_id: tenant });
    const people = state.users.filter((user) => user.organization_id === organization_id);
    for (const user of people) Object.assign(user, { organization_id: null, role: 'user' });
    state.members = state.members.filter(({ tenant_id }) => tenant_id !== tenant);
    return { deleted: true };
  },

  remote_saas_delete_my_account: (state, account, { confirm_email }) => {
    if (account.email !== confirm_email)
      throw new Refusal(400, { code: '22023', message: 'The address does not match' });
    return { deleted: remove(state.accounts, { id: account.id }) };
  },

  remote_saas_invite_member: (state, account, { tenant, invitee_email, member_role, locale }) => {
    administeredCompanyOf(state, account, tenant);
    const row = {
      tenant_id: tenant,
      email: invitee_email,
      role: member_role,
      created_at: now(),
      expires_at: inDays(7),
    };
    return mailed(insert(state.invites, row), locale).id;
  },

  remote_saas_resend_invite: (state, account, { tenant, invite, locale }) => {
    administeredCompanyOf(state, account, tenant);
    return Boolean(mailed(find(state.invites, { tenant_id: tenant, id: invite }), locale));
  },

  remote_saas_revoke_invite: (state, account, { tenant, invite }) => {
    administeredCompanyOf(state, account, tenant);
    return remove(state.invites, { tenant_id: tenant, id: invite });
  },

  remote_saas_remove_member: (state, account, { tenant, member }) => {
    administeredCompanyOf(state, account, tenant);
    return remove(state.members, { tenant_id: tenant, user_id: member });
  },

  remote_saas_set_member_role: (state, account, { tenant, member, member_role }) => {
    administeredCompanyOf(state, account, tenant);
    find(state.members, { tenant_id: tenant, user_id: member }).role = member_role;
    return true;
  },

  remote_saas_create_deploy_link: (
    state,
    account,
    { tenant, link_label, in_group, valid_days, computers },
    deployment,
  ) => {
    administeredCompanyOf(state, account, tenant);
    const row = {
      tenant_id: tenant,
      label: link_label,
      group_id: in_group,
      created_at: now(),
      expires_at: inDays(valid_days),
    };
    return (
      deployment.token_prefix +
      insert(state.deploy_links, { ...row, max_uses: computers, uses: 0 }).id.replaceAll('-', '')
    );
  },

  remote_saas_revoke_deploy_link: (state, account, { tenant, link }) => {
    administeredCompanyOf(state, account, tenant);
    const row = state.deploy_links.find(({ id, revoked_at }) => id === link && !revoked_at);
    if (row) row.revoked_at = now();
    return Boolean(row);
  },
};

const organizationTaken = (state, account) => Boolean(userOf(state, account)?.organization_id);
