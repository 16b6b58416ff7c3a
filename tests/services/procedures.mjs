// The data service's procedures: /rest/v1/rpc/{name}. Those that only read can be called with GET, too.

import * as personal from './personal_procedures.mjs';
import { Refusal } from './refusal.mjs';

const families = [personal];

export function answerProcedure(state, { method, path, body, account, headers }) {
  const name = path.slice('/rest/v1/rpc/'.length);
  const family = families.find(({ reads, writes }) => name in reads || name in writes);
  const procedure = family?.reads[name] ?? (method === 'POST' ? family?.writes[name] : undefined);
  if (!procedure) throw new Refusal(404, { code: 'PGRST202', message: `Could not find the function ${name}` });
  if (!account) throw new Refusal(401, { message: 'JWT invalid' });

  const result = procedure(state, account, body.length ? JSON.parse(body) : {}) ?? null;
  if (headers.accept !== 'application/vnd.pgrst.object+json') return result;
  if (result?.length !== 1) throw new Refusal(406, { code: 'PGRST116', message: 'The result is not one row' });
  return result[0];
}
