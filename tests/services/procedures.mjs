// The data service's procedures: /rest/v1/rpc/{name}. Those that only read can be called with GET, too.

import * as company from './company_procedures.mjs';
import * as companyDevice from './company_device_procedures.mjs';
import * as deviceAdmin from './device_admin_procedures.mjs';
import * as enrollment from './enrollment_procedures.mjs';
import * as personal from './personal_procedures.mjs';
import { Refusal } from './refusal.mjs';
import * as staff from './staff_procedures.mjs';

const families = [personal, enrollment, staff, company, companyDevice, deviceAdmin];
const merge = (kind) => new Map(families.flatMap((family) => Object.entries(family[kind] ?? {})));
const reads = merge('reads');
const writes = merge('writes');
const open = merge('open');

export function answerProcedure(state, { method, path, body, account, headers }, deployment) {
  const name = path.slice('/rest/v1/rpc/'.length);
  const procedure = reads.get(name) ?? (method === 'POST' ? (writes.get(name) ?? open.get(name)) : undefined);
  if (!procedure) throw new Refusal(404, { code: 'PGRST202', message: `Could not find the function ${name}` });
  if (!account && !open.has(name)) throw new Refusal(401, { message: 'JWT invalid' });

  const result = procedure(state, account, body.length ? JSON.parse(body) : {}, deployment);
  if (headers.accept !== 'application/vnd.pgrst.object+json') return result;
  if (result.length !== 1) throw new Refusal(406, { code: 'PGRST116', message: 'The result is not one row' });
  return result[0];
}
