/*
 * Runs npm start as a separate process and judges it by what it prints and serves. The test holds
 * a port, offers that same port to the app, waits for the greeting, and then kills npm to see that
 * the processes below it end too.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer, type AddressInfo } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { SEEDED_MEMBER } from '@/tools/service';

const LIMIT = { timeout: 300_000 };

test('npm start passes a taken port by, names the account, and leaves nothing when killed', LIMIT, async (t) => {
  const squatter = createServer().listen(0, '127.0.0.1');
  t.after(() => squatter.close());
  await once(squatter, 'listening');
  const taken = String((squatter.address() as AddressInfo).port);

  const npm = spawn('npm', ['start'], { cwd: join(__dirname, '../..'), env: { ...process.env, PORT: taken } });
  t.after(() => npm.kill('SIGKILL'));
  // Every process below npm holds its error stream, which so closes only after the last of them.
  const allEnded = once(npm, 'close');
  let said = '';
  const greeted = new Promise<void>((resolve) => {
    const hear = (part: Buffer) => (said += part.toString()).includes('Ctrl-C') && resolve();
    for (const stream of [npm.stdout, npm.stderr]) stream.on('data', hear);
  });
  // If npm ends before it greets, its end settles the race, and the assertion below fails with
  // everything that was said instead of waiting for the time limit.
  await Promise.race([greeted, allEnded]);

  assert.ok(said.includes(SEEDED_MEMBER.password), said);
  const address = new URL(/http:\S+/.exec(said)?.[0] ?? '');
  assert.ok(said.includes(`${address.origin}/?brand=plain`), said);
  assert.notEqual(address.port, taken);
  assert.match(await (await fetch(address)).text(), /<div id="root">/);

  npm.kill('SIGKILL');
  await allEnded;
});
