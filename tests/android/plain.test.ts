/*
 * Takes one signed-in user of the plain brand through a whole session, checking the screen, the
 * engine and the service's own record against each other.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEVELOPMENT_PLAIN_BRAND } from '@/settings/development';
import { ROUTES } from '@/tools/service/plain';
import { MINUTE } from '@/tools/service/world';
import { startPhone } from './phone';

test('a user of a brand without member sign-in connects, sees the settings, stays connected and disconnects', async () => {
  const phone = startPhone({ brand: DEVELOPMENT_PLAIN_BRAND });
  const { engine, service, secrets } = phone;
  const { users, sessions, presence } = service.state.plain;
  // The session is opened at the service and its tokens are stored before the app gets its screen,
  // so no sign-in is needed.
  const { token, refreshToken } = sessions.open(users.named('plain'));
  secrets.set('auth_token', token).set('refresh_token', refreshToken);
  phone.openApp();

  await phone.see('尚未建立連線');
  await phone.see('dashboard.nodeGroup.accel.header');
  await phone.tap('dashboard.connect');
  await phone.see('受保護連線已建立');
  assert.equal(engine.state().status, 'connected');
  assert.equal(presence.all().length, 1);

  await phone.tap('dashboard.settings');
  await phone.see('dashboard.settings.membership');
  await phone.tap('網路工具分頁');
  await phone.see('dashboard.settings.networkTools');
  await phone.tap('關閉');

  // These minutes pass on the phone's clock, which jumps from timer to timer.
  await phone.pass(2 * MINUTE);
  phone.toBackground();
  await phone.pass(MINUTE);
  phone.toForeground();
  await phone.pass(MINUTE);
  await phone.see('Connected');
  // More than one heartbeat over these four minutes shows that the connection was kept up, not
  // just announced once.
  assert.ok(service.requests(ROUTES.heartbeat).length > 1);

  await phone.tap('dashboard.disconnect');
  await phone.see('尚未建立連線');
  assert.equal(engine.state().status, 'disconnected');
  await phone.until('the service knows of the disconnect', () => presence.all().length === 0);
  // `pass` fails on any exception or error line, so trouble that follows the disconnect still
  // counts.
  await phone.pass(MINUTE);
});
