/*
 * Leads a phone through whole sessions by taps, typing and simulated time, and compares three
 * witnesses: what the screen shows, what the tunnel engine reports and what the service has
 * recorded. Each test starts a phone of its own, and most share signInAndConnect as their way in.
 * Hours cost no waiting, because time moves on through calls such as pass. The one test without a
 * phone compares the table of visits with the route files, so that the long walk stays complete.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { SEEDED_MEMBER } from '@/tools/service';
import { MINUTE } from '@/tools/service/world';
import { PROJECT } from './bundle';
import { startPhone, type Phone } from './phone';
import { VISITS_OF_A_GUEST, VISITS_OF_A_MEMBER } from './routes';

/**
 * Expects the sign-in screen in front. It returns only when the home page says that the tunnel is
 * up, so a caller may read the engine's state straight away.
 */
async function signInAndConnect(phone: Phone): Promise<void> {
  await phone.type('login.username', SEEDED_MEMBER.username);
  await phone.type('login.password', SEEDED_MEMBER.password);
  await phone.tap('login.submit');
  await phone.tap('快速连线');
  await phone.see('安全连接中');
}

test('a member signs in, connects, sees every screen, leaves and returns, disconnects and signs out', async () => {
  const phone = startPhone();
  const { engine, service } = phone;
  phone.openApp();
  // The visits follow one another on the same phone. The last one has to end at the sign-in
  // screen, because signInAndConnect types there without going anywhere first.
  for (const visit of Object.values(VISITS_OF_A_GUEST)) await visit(phone);

  await signInAndConnect(phone);
  assert.equal(engine.state().status, 'connected');
  assert.ok(phone.secrets.has('member_refresh_token'));
  for (const visit of Object.values(VISITS_OF_A_MEMBER)) {
    await visit(phone);
    // The dashboard takes a second way out within a moment for a double tap.
    await phone.pass(1_000);
  }
  // Counted anew at each call. The visits may already have caused reports, so only growth after
  // the crash proves anything.
  const reports = () => service.state.reports.logReports.length;
  const reportsBefore = reports();
  await phone.crash('an error that nobody expected');
  await phone.until('the service knows of the error', () => reports() > reportsBefore);

  await phone.tap('首页');
  // What the app measures after a connect runs in this time.
  await phone.pass(MINUTE);

  phone.toBackground();
  await phone.pass(5 * MINUTE);
  phone.toForeground();
  await phone.pass(MINUTE);
  await phone.see('安全连接中');
  assert.equal(engine.state().status, 'connected');

  await phone.tap('断开连接');
  await phone.see('未连接');
  assert.equal(engine.state().status, 'disconnected');
  // The engine is asserted at once, but the service is waited for, since it learns of the
  // disconnect separately.
  await phone.until('the service knows of the disconnect', () => service.state.tickets.connections().length === 0);

  await phone.tap('设置');
  await phone.tap('账号与装置');
  await phone.tap('退出登录');
  await phone.tap('logout.confirm');
  await phone.see('login.screen');
  // A repeated sign-out request would have this minute to arrive and spoil the count below.
  await phone.pass(MINUTE);
  assert.equal(service.requests('POST /api/v1/auth/logout').length, 1);
  // Comparing the whole list of keys catches any leftover of the session, not just the refresh
  // token seen above.
  assert.deepEqual([...phone.secrets.keys()], ['device_fingerprint']);

  // The logger has a slow way for devices that refuse to write in place, which would hide a fault of the quick one.
  assert.deepEqual(phone.documents('logs/').join('').match(/append mode=\w+/g), ['append mode=appended']);
  // Unless told otherwise, Android's HTTP client keeps replies on the disk and answers from there.
  for (const { host, path, header } of service.requests('/*')) {
    // Only a probe may be content with less: its reply is nobody's secret.
    const rule = path.startsWith('/api/') ? /no-store/ : /no-store|no-cache/;
    // A reply without the header counts as an empty text, which fits neither rule and fails.
    // "no-cache" alone passes for a probe but fails under /api/.
    assert.match(header('cache-control') ?? '', rule, `${host}${path} may be cached`);
  }
});

test('a tunnel outlives its screen for eight hours and a change of network, and the next screen knows it', async () => {
  const phone = startPhone();
  const { engine } = phone;
  phone.openApp();
  await signInAndConnect(phone);
  await phone.pass(MINUTE);

  phone.swipeAway();
  await phone.pass(3 * 60 * MINUTE);
  phone.moveTo('cellular');
  await phone.pass(5 * 60 * MINUTE);
  // Read while the app has no screen, so the renewals of these eight hours cannot be owed to one.
  assert.equal(engine.expiredTicketMs(), 0);

  phone.openApp();
  await phone.see('安全连接中');
  // The three waits make 1 + 180 + 300 = 481 minutes, which is all but five seconds of this. A
  // count begun by the new screen would show mere seconds.
  await phone.see('08:01:05');
  await phone.tap('断开连接');
  await phone.see('未连接');
  phone.swipeAway();
  await phone.pass(60 * MINUTE);
  // After a disconnect nothing may stay scheduled, neither a wake-up nor a timer.
  assert.deepEqual([engine.state().status, engine.renewWakeAt(), engine.timerWindows()], ['disconnected', null, []]);
});

test('a member stays signed in and connected until the service itself says that his device is revoked', async () => {
  const phone = startPhone();
  const { engine, service } = phone;
  const refreshes = () => service.requests('POST /api/v1/auth/refresh').length;
  const revocation = { type: 'member_session_revoked', version: 1 };

  async function leaveAndReturn(): Promise<void> {
    phone.toBackground();
    await phone.pass(MINUTE);
    phone.toForeground();
  }
  async function stays(): Promise<void> {
    // The minute comes before the checks, so that a wrong sign-out has time to happen.
    await phone.pass(MINUTE);
    await phone.see('安全连接中');
    assert.deepEqual([engine.state().status, phone.secrets.has('member_token')], ['connected', true]);
  }

  phone.openApp();
  await signInAndConnect(phone);
  // The service has revoked nothing yet, so neither way of receiving the notice may end the
  // session.
  phone.notify('tapped', revocation);
  phone.notify('received', revocation);
  await stays();

  service.state.devices.expireAccessTokens();
  // A bare 403 page is not the service's word on the device, so the app must keep the session.
  const passOn = service.faults.set('POST /api/v1/auth/refresh', { status: 403, body: '<html>Forbidden</html>' });
  await leaveAndReturn();
  await stays();
  // Without an attempted refresh, the checks above would have passed without meeting the fault.
  assert.ok(refreshes() > 0);
  passOn();

  // Secrets that cannot be read at the moment must not be taken for secrets that are gone.
  phone.setSecretsReadable(false);
  phone.notify('received', revocation);
  await leaveAndReturn();
  await stays();
  phone.setSecretsReadable(true);

  // The notice is the same as before. What differs is that the service now confirms it.
  service.state.devices.revokeSignedIn(SEEDED_MEMBER.username);
  phone.notify('received', revocation);
  // A notice that comes soon after another waits for its question.
  await phone.pass(MINUTE);
  await phone.tap('appPrompt.action.confirm');
  await phone.see('login.screen');
  await phone.until('the tunnel is down', () => engine.state().status === 'disconnected');
  assert.deepEqual([...phone.secrets.keys()], ['device_fingerprint']);

  // What told of the last session's end comes late, or is tapped now.
  await signInAndConnect(phone);
  phone.notify('tapped', revocation);
  await stays();

  phone.swipeAway();
  service.state.devices.revokeSignedIn(SEEDED_MEMBER.username);
  // No screen is there to react, yet the tunnel must go down. The member is told when he next
  // opens the app.
  phone.notify('received', revocation);
  await phone.pass(MINUTE);
  assert.equal(engine.state().status, 'disconnected');
  phone.openApp();
  await phone.see('登录已失效');
  await phone.tap('appPrompt.action.confirm');
  await phone.see('login.screen');
});

test('the walk visits every route', () => {
  const files = readdirSync(join(PROJECT, 'app'), { recursive: true, encoding: 'utf8' });
  // Folders and layouts drop out, and the ending is cut off: "a/b.tsx" becomes "a/b", while
  // "a/_layout.tsx" is left out.
  const routes = files.filter((file) => /(?<!_layout)\.tsx$/.test(file)).map((file) => file.replace(/\.tsx$/, ''));
  // Fails both for a screen without a visit and for a visit whose screen is gone.
  assert.deepEqual(Object.keys({ ...VISITS_OF_A_GUEST, ...VISITS_OF_A_MEMBER }).sort(), routes.sort());
});

test('a process that the native part starts without a screen runs its background task', async () => {
  const phone = startPhone();
  // openApp is not called here, so the task has to run without any screen.
  phone.engine.headlessTick('renew_wake');
  await phone.until('the task has answered', () => phone.nativeCalls.includes('ackHeadlessTick'));
});
