/*
 * Walks one newcomer through registration, sign-in, redeeming, payment, device removal and a
 * password reset, losing an answer at each stage. The test sets the fault for a route and then
 * runs that route's walk, which taps through the app and reads what it shows. The walks share one
 * phone and its service, so their order matters: each needs the account, session or screen that
 * the ones before it left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startPhone, type Phone } from './phone';

const NEWCOMER = { username: 'newcomer', email: 'newcomer@veltrane.test' };

const accountOf = ({ service }: Phone) => service.state.accounts.named(NEWCOMER.username);

/** The service does the work of the next such call, and its answer never comes. */
function loseAnswer({ service }: Phone, route: string): void {
  // Used up by a single call, so a second try on the same route gets its answer.
  service.faults.set(route, { after: true, transport: 'reset', times: 1 });
}

async function typeAll(phone: Phone, texts: Record<string, string>): Promise<void> {
  for (const [name, text] of Object.entries(texts)) await phone.type(name, text);
}

/** By the call whose first answer gets lost: what a newcomer does, reads and taps next. Each begins where the last ends. */
const WALK: Record<string, (phone: Phone) => Promise<void>> = {
  async 'POST /api/v1/auth/member-registration'(phone) {
    await phone.tap('login.register');
    await typeAll(phone, { 'register.username': NEWCOMER.username, 'register.email': NEWCOMER.email });
    await phone.tap('register.getCode');
    await phone.type('register.otp.0', phone.service.state.mailbox.codeFor(NEWCOMER.email) ?? '');
    await typeAll(phone, { 'register.password': 'Secret2026', 'register.confirmPassword': 'Secret2026' });
    await phone.tap('register.submit');
    await phone.see('网络异常，请稍后再试');
    // The account exists by now, so the same form cannot make it again; the app must turn that
    // into advice to sign in.
    await phone.tap('register.submit');
    await phone.see('账号可能已创建，请先尝试登录');
    await phone.tap('register.toLogin');
  },

  async 'POST /api/v1/auth/login'(phone) {
    // Only the password is typed: the user name has to be in the field already.
    await phone.type('login.password', 'Secret2026');
    await phone.tap('login.submit');
    await phone.see('网络异常，请稍后再试');
    await phone.tap('login.submit');
  },

  async 'POST /api/v1/member/redeem'(phone) {
    await phone.see('设置');
    phone.openLink('redeem-input');
    await phone.type('redeem.code', 'FREE5GB');
    await phone.tap('确认兑换');
    // No second tap here: success must show although the first answer was lost.
    await phone.see('兑换成功');
    await phone.tap('回到首页');
  },

  async 'POST /api/v1/payment-orders'(phone) {
    phone.openLink('kelo-checkout?productId=YEARLY');
    await phone.tap('微信支付');
    await phone.tap('确认并付款');
    await phone.see('网络连接失败，请检查网络后重试。');
    await phone.tap('确认并付款');
    await phone.see('embeddedPage');
    await phone.pressBack();
    await phone.see('等待付款');
    // Two taps on the pay button, one order: a second would mean that the repeated call was taken
    // for a new purchase.
    assert.equal(phone.service.state.shop.orders().length, 1);
  },

  async 'DELETE /api/v1/account/devices/*'(phone) {
    phone.service.state.devices.add(accountOf(phone), { deviceId: 'old', displayName: '旧手机' });
    phone.openLink('device-management');
    await phone.tap('移除 旧手机');
    await phone.tap('确认移除');
    await phone.see('网络异常，装置可能已移除。');
    await phone.see('1 / 3');

    // The first removal used up the fault. It is set anew for the phone's own entry, whose removal
    // ends the session.
    loseAnswer(phone, 'DELETE /api/v1/account/devices/*');
    await phone.tap('移除 Android 装置');
    await phone.tap('确认移除');
    await phone.see('登录已失效');
    await phone.tap('appPrompt.action.confirm');
  },

  async 'POST /api/v1/auth/forgot-password'(phone) {
    await phone.tap('login.forgotPassword');
    await phone.type('forgot.email', NEWCOMER.email);
    await phone.tap('forgot.getCode');
    await phone.see('网络异常，请检查网络后重试');
    // The code was mailed although the app reports a network error, so the reset can go on with
    // it.
    await phone.type('forgot.otp.0', phone.service.state.mailbox.codeFor(NEWCOMER.email, 'reset-password') ?? '');
    await phone.tap('forgot.submit');
  },

  async 'POST /api/v1/auth/reset-password'(phone) {
    await typeAll(phone, { 'reset.newPassword': 'Another2026', 'reset.confirmPassword': 'Another2026' });
    await phone.tap('reset.submit');
    await phone.see('重设失败，请稍后再试');
    await phone.tap('reset.submit');
    await phone.see('密码可能已更新，请先用新密码登录');
    await phone.tap('reset.toLogin');
    // Signing in proves that the new password holds, though neither attempt was reported as a
    // success.
    await typeAll(phone, { 'login.username': NEWCOMER.username, 'login.password': 'Another2026' });
    await phone.tap('login.submit');
    await phone.see('设置');
  },
};

test('a member finds his way on when the service does its work and the answer is lost', async (t) => {
  const phone = startPhone();
  phone.openApp();
  for (const [route, walk] of Object.entries(WALK)) {
    loseAnswer(phone, route);
    await t.test(route, () => walk(phone));
  }
});
