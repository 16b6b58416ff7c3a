// Stand-ins of the remote services, for the tests and for trying the system on one computer.
//
//     node tests/services/main.mjs [--attached] [deployment.json]
//
// They listen where the deployment says, share one state that begins as seed.json, and print "ready" when all of them
// listen. With --attached they end with their standard input, so that nothing is left when a test breaks off.

import { readFileSync } from 'node:fs';
import { openConnectionService } from './connection.mjs';
import { openOrigin } from './origin.mjs';
import { newState } from './state.mjs';

const here = new URL('.', import.meta.url);
const [file] = process.argv.slice(2).filter((argument) => !argument.startsWith('--'));
const deployment = JSON.parse(readFileSync(file ?? new URL('../../deployment/local.json', here)));

/// What every service gets: `controls` are the commands by which tests steer them, as POST /test/{name}.
const services = {
  deployment,
  state: newState(),
  controls: {},
  certificate: {
    cert: readFileSync(new URL('certificates/localhost.pem', here)),
    key: readFileSync(new URL('certificates/localhost.key', here)),
  },
};

await Promise.all([openOrigin(services), openConnectionService(services)]).catch(({ message }) => {
  console.error(message); // mostly that something else listens there
  process.exit(1);
});
console.log('ready');

if (process.argv.includes('--attached')) process.stdin.resume().on('end', () => process.exit());
