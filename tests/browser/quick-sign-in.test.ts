/*
 * Follows quick sign-in from the offer after a password sign-in to its use, its revocation and its
 * part in a change of password. The tests act through the screen and through two controls in the
 * page, one for the app's sign-in and one for a simulated phone lock, and then compare the outcome
 * with the backend's sessions and live credentials. Most start from openAtOffer and must settle
 * the offer before they go on. Faults on the service play a backend that refuses.
 */
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import type { Page } from 'playwright-core';
import type { LockControl } from '@/platform/simulated/lock';
import { DEVELOPMENT_PLAIN_ACCOUNT } from '@/settings/development';
import { ROUTES } from '@/tools/service/plain';
import type { BrowserAuthControl } from '@/utils/launch/door.web';
import { expectAccessible } from './accessibility';
import { arriveAt } from './app';
import { openPlainApp } from './plain';
import { button, until } from './tunnel';

declare const veltraneAuth: BrowserAuthControl;
declare const veltraneLock: LockControl;

const { password: PASSWORD } = DEVELOPMENT_PLAIN_ACCOUNT;
const NOT_ENABLED = '生物识别验证未通过，快速登录未启用';

const offer = (page: Page) => page.getByRole('alert', { name: '啟用下次快速登入' });
const retryPrompt = (page: Page) => page.getByRole('alert', { name: '快速登入啟用失敗' });
const quickSwitch = (page: Page, checked: boolean) => page.getByRole('switch', { name: '快速登入', checked });
const toast = (page: Page, text: string) => page.getByTestId('toast.message').filter({ hasText: text });
const openSettings = (page: Page) => page.getByTestId('dashboard.settings').click();
/**
 * The function runs in the page and cannot see this scope, so the answers travel as its argument.
 * They are queued for the coming prompts, one for each.
 */
const answerLock = (page: Page, ...answers: string[]) => page.evaluate((next) => veltraneLock.answerNext(...next), answers);
const lockPrompts = (page: Page) => page.evaluate(() => veltraneLock.prompts().map(({ promptMessage }) => promptMessage));

async function signIn(page: Page, password: string = PASSWORD): Promise<void> {
  // Signs in through the control and not through the form, so a caller need not be on any
  // particular field or button.
  await page.evaluate((typed) => veltraneAuth.signIn('plain', typed), password);
  await arriveAt(page, '/dashboard');
}

/** Resolves to the refusal's text, if there is one. */
const signInQuickly = (page: Page) =>
  page.evaluate(() => veltraneAuth.signInBiometric().catch((error: Error) => error.message));

/** From the open settings. */
async function askToSignOut(page: Page): Promise<void> {
  // Resolves after the tap and not after the sign-out, because some callers expect it to fail.
  // Wait for the login screen or the toast afterwards.
  await page.getByTestId('dashboard.settings.logout').click();
  await page.getByTestId('logout.confirm').click();
}

/** Answers the offer, and resolves once the app has done what the answer asks. */
async function answerOffer(page: Page, label: '啟用' | '拒絕'): Promise<void> {
  await offer(page).getByRole('button', { name: label }).click();
  await offerIsOver(page);
}

async function offerIsOver(page: Page): Promise<void> {
  // The state is asked first, since an alert that has not been drawn yet counts as detached too.
  // Where no offer was made, both waits pass at once.
  await page.waitForFunction(() => veltraneAuth.getState().pendingBiometricEnablePromptRefreshToken === null);
  await offer(page).waitFor({ state: 'detached' });
}

/** A phone with a fingerprint, whose user has just signed in by password and is offered quick sign-in. */
async function openAtOffer(t: TestContext) {
  // Starts signed out, because only a sign-in by password brings the offer. The fingerprint is
  // enrolled before the login screen is visited again, so that the screen loads on a phone that
  // already has one.
  const app = await openPlainApp(t, { account: null });
  await app.page.evaluate(() => veltraneLock.enrol());
  await app.visit('/login');
  await app.page.getByTestId('login.submit').waitFor();
  await signIn(app.page);
  await offer(app.page).waitFor();
  return app;
}

void test('an accepted offer outlasts a restart, and the sign-out goes through only once it is revoked', async (t) => {
  const { page, service, plain, visit } = await openAtOffer(t);
  await expectAccessible(page);
  await answerOffer(page, '啟用');
  assert.deepEqual([await lockPrompts(page), plain.quickLogin.live().length], [['驗證身份以啟用快速登入'], 1]);

  await visit('/');
  await openSettings(page);
  await quickSwitch(page, true).waitFor();
  // Fails one revoke only, so that the same sign-out succeeds when it is tried again below.
  service.faults.set(ROUTES.quickRevoke, { status: 500, times: 1 });
  await askToSignOut(page);
  await toast(page, 'Quick-login credential revoke failed').waitFor();
  // The refused revoke has stopped the whole sign-out: credential and session are both still
  // there. Ending the session alone would leave a live credential behind.
  assert.deepEqual([plain.quickLogin.live().length, plain.sessions.all().length], [1, 1]);

  await openSettings(page);
  await askToSignOut(page);
  await arriveAt(page, '/login');
  await until(() => plain.sessions.all().length === 0);
  assert.deepEqual([plain.quickLogin.live(), await signInQuickly(page)], [[], '快速登入已失效，請重新登入']);
});

void test('an offer declined for good comes no more', async (t) => {
  const { page, service } = await openAtOffer(t);
  await offer(page).getByRole('checkbox', { name: '不再提示' }).click();
  await answerOffer(page, '拒絕');
  await openSettings(page);
  await askToSignOut(page);
  await arriveAt(page, '/login');
  await signIn(page);
  await offerIsOver(page);
  // Neither the declined offer nor the second sign-in may have prompted the lock or asked the
  // backend for a credential.
  assert.deepEqual([await lockPrompts(page), service.requests(ROUTES.quickIssue)], [[], []]);
});

void test("the switch follows the phone's lock, and stays on for as long as the revoke fails", async (t) => {
  const { page, service, plain } = await openAtOffer(t);
  await answerOffer(page, '拒絕');
  await openSettings(page);

  // Three answers for three checks: the tap on the switch uses the first, and the two retries use
  // the others. A check that throws must be treated like one that fails.
  await answerLock(page, 'lockout', 'throws', 'lockout');
  await quickSwitch(page, false).click();
  await retryPrompt(page).getByText('生物辨識驗證未通過，要重試嗎？').waitFor();
  for (const checks of [2, 3]) {
    await retryPrompt(page).getByRole('button', { name: '重試' }).click();
    // The tap made the first check, so the retries bring the count to 2 and then 3. Waiting for it
    // keeps the next tap from coming before the check has run.
    await until(async () => (await lockPrompts(page)).length === checks);
  }
  await toast(page, NOT_ENABLED).waitFor();
  // The next attempt ends in the same text, so this toast must be gone before that one can be told
  // apart.
  await toast(page, NOT_ENABLED).waitFor({ state: 'detached' });

  // A question of a retry would hold back the toast and the switch.
  await answerLock(page, 'user_cancel');
  await quickSwitch(page, false).click();
  await toast(page, NOT_ENABLED).waitFor();
  // Four checks so far, three failed and one cancelled, and none of them led to a request for a
  // credential.
  assert.deepEqual([(await lockPrompts(page)).length, service.requests(ROUTES.quickIssue)], [4, []]);

  // No answer is queued any more, and the lock lets this check pass.
  await quickSwitch(page, false).click();
  await quickSwitch(page, true).waitFor();
  await expectAccessible(page);
  // The first attempt to switch off meets the fault and leaves the credential live; the second
  // finds the switch still on and gets through.
  service.faults.set(ROUTES.quickRevoke, { status: 500, times: 1 });
  await quickSwitch(page, true).click();
  await toast(page, 'Quick-login credential revoke failed').waitFor();
  assert.equal(plain.quickLogin.live().length, 1);

  await quickSwitch(page, true).click();
  await quickSwitch(page, false).waitFor();
  assert.deepEqual(plain.quickLogin.live(), []);
});

void test('where the backend issues no credential, the refresh token outlives the sign-out and signs in', async (t) => {
  const { page, service, plain, visit } = await openAtOffer(t);
  // Set before the offer is accepted, so that accepting it has to do without a credential from the
  // backend.
  plain.quickLogin.config.isOffered = false;
  await answerOffer(page, '啟用');
  // The second time it is the token that the first has brought.
  for (const refreshes of [1, 2]) {
    await openSettings(page);
    await quickSwitch(page, true).waitFor();
    await askToSignOut(page);
    await arriveAt(page, '/login');
    await visit('/login');
    await page.getByTestId('login.submit').waitFor();
    assert.equal(await signInQuickly(page), undefined);
    await arriveAt(page, '/dashboard');
    // Each round adds one refresh, 1 and then 2, and no logout is ever sent: it would end the
    // session whose token the next sign-in needs.
    assert.deepEqual([service.requests(ROUTES.refresh).length, service.requests(ROUTES.logout)], [refreshes, []]);
  }
});

void test('a credential signs in after a lost session, but not once somebody else has used it', async (t) => {
  const { page, plain, visit } = await openAtOffer(t);
  await answerOffer(page, '啟用');
  // Ends all sessions on the backend without telling the app, which finds out on its next visit
  // and must go to the login screen.
  const loseSession = async () => {
    plain.sessions.end(() => true);
    await visit('/dashboard');
    await arriveAt(page, '/login');
  };
  await loseSession();
  assert.equal(await signInQuickly(page), undefined);
  await arriveAt(page, '/dashboard');
  assert.deepEqual(await lockPrompts(page), ['驗證身份以快速登入']);

  await loseSession();
  plain.quickLogin.useElsewhere();
  assert.equal(await signInQuickly(page), '登入憑證已過期或已撤銷，請重新登入');
  await signIn(page);
  // The offer comes again, so the app no longer counts the used credential as its own.
  await offer(page).waitFor();
});

void test('the password changes, also by way of the recovery, and no secret is told on the way', async (t) => {
  const { page, service, plain, visit } = await openAtOffer(t);
  // Collects the values behind each console line, as an object's text may leave out its fields. A
  // value that cannot be read falls back to the line's text. The promises are awaited only when
  // everything has been printed.
  const printed: Promise<unknown>[] = [];
  page.on('console', (line) => printed.push(...line.args().map((value) => value.jsonValue().catch(() => line.text()))));
  await answerOffer(page, '啟用');
  const change = (from: string, to: string) =>
    page.evaluate(async ([old, next]) => (await veltraneAuth.changePassword(old, next)).kind, [from, to] as const);

  assert.equal(await change('Wrong2026', 'Second2026'), 'current_password_incorrect');
  assert.equal(await change(PASSWORD, 'Second2026'), 'success');
  // The plain change got by without the quick credential, so any redeem seen later belongs to the
  // recovery.
  assert.deepEqual(service.requests(ROUTES.quickRedeem), []);
  // Takes the device from the sessions, which sends the next change by way of the recovery. The
  // log line matched below confirms it.
  plain.sessions.all().forEach((session) => void (session.deviceId = null));
  assert.equal(await change('Second2026', 'Third2026'), 'success');
  assert.deepEqual(plain.quickLogin.live().map(({ generation }) => generation), [1]);

  await openSettings(page);
  await page.getByTestId('dashboard.settings.logs').click();
  await button(page, '上報後台').click();
  await button(page, '上傳').click();
  await page.getByRole('alert', { name: '上報成功' }).waitFor();
  const reports = JSON.stringify(service.state.reports.logReports);
  assert.match(reports, /\[ChangePassword\] outcome[^[]*recovered/);
  // Joins the three places a secret could leak to: the uploaded logs, the console and the page's
  // local storage.
  const told = reports + JSON.stringify([await Promise.all(printed), await page.evaluate(() => ({ ...localStorage }))]);
  // Takes the passwords and secrets from what was really sent, the mistyped password included, and
  // adds the credentials and refresh tokens now in force.
  const secrets = [
    ...service.requests(ROUTES.changePassword).flatMap(({ body }) => Object.values(body)),
    ...service.requests(ROUTES.quickRedeem).map(({ body }) => body['secret']),
    ...plain.quickLogin.live().map(({ secret }) => secret),
    ...plain.sessions.all().map(({ refreshToken }) => refreshToken),
  ];
  assert.deepEqual(secrets.filter((secret) => told.includes(String(secret))), []);

  // The stored pair is the new one: the revoke and the logout are accepted after a restart.
  await visit('/');
  await openSettings(page);
  await askToSignOut(page);
  await arriveAt(page, '/login');
  await until(() => plain.sessions.all().length === 0);
  // Only the last password can be in force now, so this proves that the recovered change took
  // effect.
  await signIn(page, 'Third2026');
});
