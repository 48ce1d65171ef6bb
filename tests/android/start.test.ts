import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SEEDED_MEMBER } from '@/tools/service';
import { startPhone } from './phone';

const LATER = [
  /^\/(utils|components)\/(commerce|redeem|support)\//,
  // The home page shows the public address, and two small watches stand ready for a tunnel.
  /^\/utils\/probes\/(?!public-ip|request|cleanup)/,
  /^\/utils\/(preflight-diagnostic|diagnostics\/(?!events|isolated-test\/(index|flight)))/,
  /^\/(utils|components)\/dashboard\/legacy\/(?!state)/,
  /^\/utils\/(reconnect-manager|connection-manager|captive-portal|dns-death)\//,
  /^\/node_modules\/(@noble\/(ciphers|ed25519)|fflate)\//,
];

test("a member's start loads only what its first screen needs", async () => {
  const first = startPhone();
  first.openApp();
  await first.see('login.submit');
  const beforeSignIn = first.evaluatedFiles();
  await first.type('login.username', SEEDED_MEMBER.username);
  await first.type('login.password', SEEDED_MEMBER.password);
  await first.tap('login.submit');
  await first.see('快速连线');

  const second = startPhone();
  first.secrets.forEach((secret, name) => second.secrets.set(name, secret));
  second.openApp();
  await second.see('设置');
  const beforeHome = second.evaluatedFiles();

  assert.ok(beforeSignIn.includes('/components/account/LoginScreen.tsx'));
  assert.ok(beforeHome.includes('/components/branded/VeltraneHome.tsx'));
  // Nothing uses a name of this module at a start, yet without it a changed push token goes unnoticed.
  assert.ok(beforeHome.some((file) => file.endsWith('/DevicePushTokenAutoRegistration.fx.js')));
  const tooEarly = (files: string[]) => files.filter((file) => LATER.some((later) => later.test(file)));
  assert.deepEqual(tooEarly(beforeSignIn), []);
  assert.deepEqual(tooEarly(beforeHome), []);
});
