// Whole connections: a talker meets Chromium, or another talker.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { createSocket } from 'node:dgram';
import { EventEmitter, once } from 'node:events';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { createInterface } from 'node:readline';
import { after, afterEach, before, describe, test } from 'node:test';
import { chromium } from 'playwright-core';

function assertAllGotThrough({ messages, pictures }) {
  assert.equal(messages, 7);
  assert.ok(pictures >= 30);
}

const processes = [];
afterEach(() => processes.splice(0).forEach((process) => process.kill('SIGKILL')));

function start(program, words, options) {
  const started = spawn(program, words, options);
  processes.push(started);
  return started;
}

/// A running talker. Its messages are events, named by their first key.
class Talker extends EventEmitter {
  constructor() {
    super();
    this.process = start(process.env.TALKER, [], { stdio: ['pipe', 'pipe', 'inherit'] });
    createInterface({ input: this.process.stdout }).on('line', (line) => {
      const message = JSON.parse(line);
      this.emit(Object.keys(message)[0], message);
    });
    this.report = once(this, 'report').then(([message]) => message.report);
  }

  hear(message) {
    this.process.stdin.write(`${JSON.stringify(message)}\n`);
  }

  /// Everything that this side tells of itself.
  onSignal(listener) {
    this.on('description', listener).on('candidate', listener);
  }

  async end() {
    this.process.stdin.end();
    assert.deepEqual(await once(this.process, 'exit'), [0, null]);
  }
}

/// A TURN server that lives as long as this process at most.
class Relay {
  async start() {
    const socket = createSocket('udp4').bind(0, '127.0.0.1');
    await once(socket, 'listening');
    const { port } = socket.address();
    socket.close();
    this.url = `turn:localhost:${port}`;
    this.folder = mkdtempSync(join(tmpdir(), 'turn-'));
    this.process = start('setpriv', [
      ...'--pdeathsig KILL turnserver -n --no-cli --no-tcp --no-tls --no-dtls --lt-cred-mech --realm test'.split(' '),
      ...'--user user:secret --listening-ip 127.0.0.1 --relay-ip 127.0.0.1 --allow-loopback-peers'.split(' '),
      ...`--listening-port ${port} --pidfile ${this.folder}/pid --db ${this.folder}/db --log-file stdout`.split(' '),
    ], { stdio: 'ignore' });
    return this;
  }

  async end() {
    this.process.kill('SIGKILL');
    await once(this.process, 'exit');
    rmSync(this.folder, { recursive: true });
  }
}

async function letTalk(wishes) {
  const [one, other] = [new Talker(), new Talker()];
  one.onSignal((message) => other.hear(message));
  other.onSignal((message) => one.hear(message));
  other.hear(wishes);
  one.hear({ ...wishes, offers: true });
  const reports = await Promise.all([one.report, other.report]);
  reports.forEach(assertAllGotThrough);
  const closed = once(other, 'closed');
  await one.end();
  await closed;
  await other.end();
  return reports;
}

test('two talkers meet directly', async () => {
  for (const { relayed } of await letTalk({ loss: 0.05 })) assert.equal(relayed, false);
});

test('two talkers meet through a relay alone', async () => {
  const relay = await new Relay().start();
  for (const { relayed } of await letTalk({ relay: relay.url })) assert.equal(relayed, true);
  await relay.end();
});

describe('Chromium', () => {
  let browser;

  before(async () => {
    const programs = process.env.PATH.split(delimiter).map((folder) => join(folder, 'chromium'));
    browser = await chromium.launch({
      executablePath: programs.find(existsSync),
      chromiumSandbox: process.getuid() !== 0,
      args: ['--allow-loopback-in-peer-connection', '--disable-gpu'],
    });
  });
  after(() => browser.close());

  for (const [name, wishes] of [
    ['answers', { offers: true }],
    ['offers', {}],
    ['answers on a bad network', { offers: true, loss: 0.05 }],
    ['offers on a bad network', { loss: 0.05 }],
  ]) {
    test(name, async () => {
      const page = await browser.newPage();
      const talker = new Talker();
      await page.exposeFunction('say', (message) => talker.hear(message));
      await page.addScriptTag({ path: new URL('page.js', import.meta.url).pathname });
      talker.onSignal((message) => page.evaluate((heard) => hear(heard), message));
      talker.hear(wishes);
      assertAllGotThrough(await page.evaluate((offers) => talk(offers), !wishes.offers));
      assertAllGotThrough(await talker.report);

      // The goodbye of either side shows at once at the other.
      if (wishes.offers) {
        await talker.end();
        await page.evaluate(() => isClosed());
      } else {
        const closed = once(talker, 'closed');
        await page.evaluate(() => connection.close());
        await closed;
        await talker.end();
      }
      await page.close();
    });
  }
});
