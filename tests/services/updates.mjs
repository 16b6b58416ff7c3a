// The update store: for each channel and kind of computer a signed document that describes the newest release, and the
// programs that it names.

import { execFileSync } from 'node:child_process';
import { createHash, sign } from 'node:crypto';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { privateKey } from './keys.mjs';
import { Refusal } from './refusal.mjs';

const pathOf = (name) => fileURLToPath(new URL(name, import.meta.url));

export function answerUpdates(state, { path }) {
  const program = state.programs?.get(path.match(/\/remote-updates\/(.+)$/)?.[1]);
  if (program) return program;
  const [, channel, platform, arch] = path.match(/\/remote-updates\/([^/]+)\/([^/-]+)-([^/]+)\/latest\.json$/) ?? [];
  if (!channel) throw new Refusal(404, { message: 'Not found' });
  const { key = 'Zelto Remote local update', ...release } = state.release;
  const manifest = Buffer.from(JSON.stringify({ product: 'zelto-remote', channel, platform, arch, ...release }));
  return { manifest: manifest.toString('base64'), signature: sign(null, manifest, privateKey(key)).toString('base64') };
}

/// Makes `program`, a text, the newest release, signed by a `signer` in certificates/ or by nobody. All else goes into
/// the manifest as it is told, right or wrong; `key` signs that.
export function publishRelease(state, { program, signer = 'maker', ...release }) {
  const content = signer ? signed(program, signer) : Buffer.from(program);
  const sha256 = createHash('sha256').update(content).digest('hex');
  state.usualRelease ??= state.release;
  state.release = { ...state.usualRelease, size: content.length, sha256, ...release };
  state.programs = new Map([[state.release.file, content]]);
}

function signed(program, signer) {
  const folder = mkdtempSync(join(tmpdir(), 'zelto-release-'));
  try {
    const file = join(folder, 'program');
    writeFileSync(file, program);
    const [certificate, key] = ['pem', 'key'].map((kind) => pathOf(`certificates/${signer}.${kind}`));
    execFileSync(pathOf('../../deployment/sign_program'), [file, certificate, key], { stdio: 'inherit' });
    return readFileSync(file);
  } finally {
    rmSync(folder, { recursive: true });
  }
}
