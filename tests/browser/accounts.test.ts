/*
 * Drives the built web app in a browser through registration, sign-in, password reset and the
 * removal of devices, each test with a page and a service of its own. The tests act through the
 * page, then check both what it shows and how many requests the service received, which is how a
 * double tap that sends twice is found. Faults and delays set on the service create the moments in
 * which replies, taps and notifications cross. Most waits are for a visible state, so an action
 * must be followed by its wait before the next check.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Locator, Page } from 'playwright-core';
import { SEEDED_MEMBER } from '@/tools/service';
import { fill, fillRegistration, NEWCOMER, openDevices, pasteCode } from './account';
import { arriveAt, openApp, signIn } from './app';
import { until } from './tunnel';

/**
 * Exists in the page and not in this process, so only a function handed to page.evaluate may call
 * it.
 */
declare const veltranePush: (data: unknown) => void;

const CODE_ROUTE = 'POST /api/v1/auth/member-registration/email-verifications';
const LOGIN = 'POST /api/v1/auth/login';
const REVOKED = '登录已失效';

/** Waits for the error with this text. */
const seeError = (page: Page, text: string) => page.getByRole('alert').filter({ hasText: text }).waitFor();

/**
 * Also passes at once when no error was there, so it says something only after seeError.
 */
const seeNoError = (page: Page) => page.getByRole('alert').waitFor({ state: 'detached' });

/** Two taps in one moment, faster than the screen can change. */
const tapTwice = (control: Locator) => control.evaluate((button: HTMLElement) => [button, button].forEach((one) => one.click()));

const seePage = (page: Page, testID: string) => page.getByTestId(testID).waitFor();

/** Goes back, and gives the app the time to lead on from a screen that it does not show. */
async function goBack(page: Page): Promise<void> {
  await page.goBack();
  // arriveAt passes as soon as the address fits. Without this pause it could pass before the app
  // has reacted to the step back.
  await page.waitForTimeout(300);
}

void test('a new member registers with a mailed code and stays signed in', async (t) => {
  const { page, service } = await openApp(t);
  // Looks into the mailbox at every call, because a second code is sent later in the test.
  const lastCode = () => service.state.mailbox.codeFor(NEWCOMER.email);
  await page.getByTestId('login.register').click();
  await fillRegistration(page);
  await tapTwice(page.getByTestId('register.getCode'));
  await page.getByText('验证码已发送至 ne***@veltrane.test').waitFor();
  // The second of the two taps must not send another mail.
  assert.equal(service.requests(CODE_ROUTE).length, 1);

  // Always a wrong code: 111111 is tried unless it happens to be the real one, and then 222222 is.
  await pasteCode(page, lastCode() === '111111' ? '222222' : '111111');
  await page.getByTestId('register.submit').click();
  await seeError(page, '验证码无效或已过期，请重新获取');
  // Moves the service's clock only. The code is now the right one but too old, and gets the same
  // message as a wrong one.
  service.passTime(11 * 60_000);
  await pasteCode(page, lastCode());
  // The old error must be gone before the next attempt, or the wait for the same text below would
  // be met by it.
  await seeNoError(page);
  await page.getByTestId('register.submit').click();
  await seeError(page, '验证码无效或已过期，请重新获取');

  // The wait for another code outlives the screen.
  await page.getByTestId('register.back').click();
  await page.getByTestId('login.register').click();
  const getCode = page.getByTestId('register.getCode');
  // The button has to show the seconds still to wait, as in "重新获取 (42s)", although the screen was
  // closed and opened again.
  assert.match(await getCode.innerText(), /^重新获取 \(\d+s\)$/);
  assert.ok(await getCode.isDisabled());
  await page.clock.install();
  // Takes the page past the rest of the wait without spending a real minute.
  await page.clock.fastForward(60_000);
  await fillRegistration(page);
  await getCode.click();
  await seePage(page, 'register.otp.0');
  await pasteCode(page, lastCode());
  await tapTwice(page.getByTestId('register.submit'));
  await arriveAt(page, '/dashboard');
  // One request for the wrong code, one for the expired code and one for the double tap at the
  // end.
  assert.equal(service.requests('POST /api/v1/auth/member-registration').length, 3);

  // Going back from the dashboard must not uncover the finished form.
  await goBack(page);
  await arriveAt(page, '/dashboard');
  await page.reload();
  await page.getByRole('tab', { name: '设置' }).waitFor();
});

void test('a late reply about the code leaves a newcomer in the field where he types his password', async (t) => {
  const { page, service } = await openApp(t);
  // The password has 11 characters at 150 ms each, about 1650 ms in all, so a reply held back for
  // 600 ms arrives in the middle of the typing.
  service.faults.set(CODE_ROUTE, { delayMs: 600, after: true });
  await page.getByTestId('login.register').click();
  await fillRegistration(page);
  await page.getByTestId('register.getCode').click();
  const password = page.getByTestId('register.password');
  await password.fill('');
  await password.pressSequentially(NEWCOMER.password, { delay: 150 });
  // The code's cells show that the reply has been handled. Had they taken the focus, the rest of
  // the password would be missing from its field.
  await seePage(page, 'register.otp.0');
  assert.equal(await password.inputValue(), NEWCOMER.password);
});

void test('a member signs in, and the next time finds the name filled in', async (t) => {
  const { page, service, visit } = await openApp(t);
  await fill(page, { 'login.username': SEEDED_MEMBER.username, 'login.password': 'wrong' });
  await page.getByTestId('login.rememberMe').click();
  await page.getByTestId('login.submit').click();
  await seeError(page, '账号或密码错误，请重新输入');
  // Every route is refused now, and the message must speak of the network instead of blaming the
  // password.
  service.faults.set('/*', { transport: 'refused' });
  await page.getByTestId('login.submit').click();
  await seeError(page, '网络异常，请稍后再试');
  service.faults.clear();

  // Taken after the failed attempts, so that only the double tap below is measured.
  const before = service.requests(LOGIN).length;
  await page.getByTestId('login.password').fill(SEEDED_MEMBER.password);
  await tapTwice(page.getByTestId('login.submit'));
  await arriveAt(page, '/dashboard');
  assert.equal(service.requests(LOGIN).length, before + 1);

  await openDevices(page);
  await page.getByRole('button', { name: '退出登录' }).click();
  await tapTwice(page.getByTestId('logout.confirm'));
  await arriveAt(page, '/login');
  assert.equal(await page.getByTestId('login.username').inputValue(), SEEDED_MEMBER.username);
  assert.equal(service.requests('POST /api/v1/auth/logout').length, 1);
  // Neither a step back nor a direct address may open a member's screen after the sign-out.
  await goBack(page);
  await arriveAt(page, '/login');
  await visit('/device-management');
  await arriveAt(page, '/login');
});

void test('a forgotten password is replaced by a new one', async (t) => {
  const { page, service } = await openApp(t);
  const { keyboard } = page;
  const getCode = page.getByTestId('forgot.getCode');
  await page.getByTestId('login.forgotPassword').click();
  await page.getByTestId('forgot.email').fill(SEEDED_MEMBER.email);
  const revive = service.faults.set('POST /api/v1/auth/forgot-password', { transport: 'refused' });
  await getCode.click();
  await seeError(page, '网络异常，请检查网络后重试');
  revive();
  await tapTwice(getCode);
  // The keys below go to whatever has the focus, so the first cell must have it before anything is
  // typed.
  await page.getByTestId('forgot.otp.0').and(page.locator(':focus')).waitFor();
  const code = service.state.mailbox.codeFor(SEEDED_MEMBER.email, 'reset-password') ?? '';
  // Backspace reaches back into the cell before.
  await keyboard.type('99');
  // Two digits went in, so two presses must empty both cells and return to the first. Otherwise
  // the pasted digits would land in the wrong cells.
  await keyboard.press('Backspace');
  await keyboard.press('Backspace');
  // What is pasted runs on through the cells.
  await keyboard.insertText(code.slice(0, -1));
  // Five of the six digits are in, which the form has to refuse.
  await page.getByTestId('forgot.submit').click();
  await seeError(page, '请输入 6 位验证码');
  // No cell is chosen first: the last, empty cell must have the focus again after the refused
  // attempt.
  await keyboard.type(code.slice(-1));
  await tapTwice(page.getByTestId('forgot.submit'));

  // Looking at the password leaves the caret where it is.
  const password = page.getByTestId('reset.newPassword');
  await password.fill('Another206');
  // The caret now stands before the 6, and a 2 typed there makes "Another2026". Had the toggle
  // sent the caret to the end, the result would be "Another2062".
  await keyboard.press('ArrowLeft');
  await page.getByTestId('reset.newPassword.toggle').click();
  await keyboard.type('2');
  assert.equal(await password.inputValue(), 'Another2026');
  // Enter leads from the first field to the confirmation, and there it submits the form.
  await keyboard.press('Enter');
  await keyboard.type('Another2026');
  await keyboard.press('Enter');
  await seePage(page, 'login.resetToast');

  await page.getByTestId('login.username').focus();
  await keyboard.type(SEEDED_MEMBER.username);
  await keyboard.press('Enter');
  await keyboard.type('Another2026');
  await keyboard.press('Enter');
  await arriveAt(page, '/dashboard');
});

void test('a signed-in member who resets the password signs in anew', async (t) => {
  const { page, service, visit } = await openApp(t);
  await signIn(page);
  const { mailbox } = service.state;
  // Puts the code in the mailbox directly, so the test can open the reset page while the member is
  // still signed in.
  mailbox.send('reset-password', SEEDED_MEMBER.email);
  await visit(`/reset-password?email=${SEEDED_MEMBER.email}&code=${mailbox.codeFor(SEEDED_MEMBER.email, 'reset-password')}`);
  await fill(page, { 'reset.newPassword': 'Another2026', 'reset.confirmPassword': 'Another2026' });
  await tapTwice(page.getByTestId('reset.submit'));
  await seePage(page, 'login.resetToast');
  assert.equal(service.requests('POST /api/v1/auth/reset-password').length, 1);
  // The app may also be started on the notice.
  await visit('/login?notice=password-reset-success');
  await seePage(page, 'login.resetToast');
  // The old session must not be carried on, and the new password has to work.
  await signIn(page, { ...SEEDED_MEMBER, password: 'Another2026' });
});

void test('a member removes another device, and then this one', async (t) => {
  const { page, service } = await openApp(t);
  await signIn(page);
  await openDevices(page);
  const remove = (name: string) => page.getByRole('button', { name: `移除 ${name}` });
  await remove('客厅平板').click();
  // Set after the list has loaded, so it slows only the reload after the removal. In that second
  // the other button has to be disabled.
  service.faults.set('GET /api/v1/account/devices', { delayMs: 1000 });
  await tapTwice(page.getByRole('button', { name: '确认移除' }));
  await page.getByText('装置已移除。').waitFor();
  assert.ok(await remove('Android 装置').isDisabled());
  // Two of the three places were taken, and one removal leaves one.
  await page.getByText('1 / 3').waitFor();
  assert.equal(service.requests('DELETE /api/v1/account/devices/*').length, 1);

  // The notification of this device's removal overtakes the reply.
  service.faults.set('DELETE /api/v1/account/devices/*', { delayMs: 500 });
  await remove('Android 装置').click();
  await page.getByRole('button', { name: '确认移除' }).click();
  await page.evaluate(() => veltranePush({ type: 'member_session_revoked', version: 1 }));
  await arriveAt(page, '/login');
  // A member who removes his own device knows why he is signed out, so he must not be told that
  // the session was revoked.
  assert.equal(await page.getByText(REVOKED).count(), 0);
});

for (const way of ['notification', 'reply'] as const) {
  void test(`a revoked device is signed out once, by a ${way}`, async (t) => {
    const { page, service } = await openApp(t);
    const log: string[] = [];
    page.on('console', (line) => void log.push(line.text()));
    const countLogged = (text: string) => log.filter((line) => line.includes(text)).length;
    await signIn(page);
    await openDevices(page);
    const revoke = () => service.state.devices.revokeSignedIn(SEEDED_MEMBER.username);
    if (way === 'notification') {
      revoke();
      // Both notices arrive in one go, before the app can finish with the first.
      await page.evaluate(() => [1, 2].forEach(() => veltranePush({ type: 'member_session_revoked', version: 1 })));
    } else {
      // Any sooner, a late request of the home page could end the session before the tap.
      await page.route(/account\/devices\/./, (route) => {
        // The pattern wants a character after the last slash, so the plain list does not match.
        // The device is revoked before the request goes on, and the service then answers a session
        // that has already ended.
        revoke();
        return route.continue();
      });
      await page.getByRole('button', { name: '移除 客厅平板' }).click();
      await page.getByRole('button', { name: '确认移除' }).click();
    }
    await arriveAt(page, '/login');
    await page.getByText(REVOKED).waitFor();
    await page.getByTestId('appPrompt.action.confirm').click();
    await page.getByText(REVOKED).waitFor({ state: 'detached' });
    // The notice was confirmed, and going back must not reopen the screen of the ended session.
    await goBack(page);
    await arriveAt(page, '/login');
    await signIn(page);
    // The log keeps its order, but may come long after the screen: what the second dashboard says follows every end.
    await until(() => countLogged('"cause":"dashboard_mount_useeffect"') === 2);
    assert.equal(countLogged('tag=sprint55-auth-logout-lifecycle'), 1);

    // No notification this time: the app has to find out by itself when it starts.
    revoke();
    // The second start finds no session, and a notice that nobody has read.
    for (let starts = 0; starts < 2; starts += 1) {
      await page.reload();
      await page.getByText(REVOKED).waitFor();
    }
  });
}
