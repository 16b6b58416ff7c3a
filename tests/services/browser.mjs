// A browser without a window, in which a person agrees to everything. It goes wherever it is sent.
//
//     node --use-openssl-ca tests/services/browser.mjs address

import { fileURLToPath } from 'node:url';

/// Gives the last page, or the address at which no page can be found: that of another program, or of nobody.
export async function browse(address) {
  for (;;) {
    if (!/^https?:/.test(address)) return { address };
    const response = await fetch(address, { redirect: 'manual' }).catch(() => undefined);
    if (!response) return { address };
    const next = response.headers.get('location');
    if (!next) return { status: response.status, page: await response.text() };
    address = new URL(next, address).href;
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) console.log(await browse(process.argv[2]));
