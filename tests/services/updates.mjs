// The update store: for each channel and kind of computer a signed document that describes the newest installer.

import { sign } from 'node:crypto';
import { privateKey } from './keys.mjs';
import { Refusal } from './refusal.mjs';

const key = privateKey('Zelto Remote local update');

export function answerUpdates(state, { path }) {
  const [, channel, platform, arch] = path.match(/\/remote-updates\/([^/]+)\/([^/]+)-([^/]+)\/latest\.json$/) ?? [];
  if (!channel) throw new Refusal(404, { message: 'Not found' });
  const manifest = Buffer.from(JSON.stringify({ product: 'zelto-remote', channel, platform, arch, ...state.release }));
  return { manifest: manifest.toString('base64'), signature: sign(null, manifest, key).toString('base64') };
}
