/*
 * Walks a started phone through the app's screens, with one function for each route. The functions
 * share no state of their own; they work on the phone they are given and on the service beside it.
 * Time passes only inside the phone's awaited calls, so every step must be awaited before the next
 * one. Guests start at the sign-in screen and members at the connected dashboard, and a visit that
 * leaves its starting place also has to find its way back.
 */
import assert from 'node:assert/strict';
import { SEEDED_MEMBER } from '@/tools/service';
import type { Phone } from './phone';

/** By the route's file in app/: the way to its screen, proof that it is drawn, and the way back. */
type Visits = Record<string, (phone: Phone) => Promise<void>>;

/**
 * The visit to the cashier sends this as the picture held down, then waits for a shared file whose
 * name ends in .png.
 */
const PICTURE = 'data:image/png;base64,iVBORw0KGgo=';

/** From the sign-in screen. */
export const VISITS_OF_A_GUEST: Visits = {
  // The phone is already at the sign-in screen, so this entry and the next take no steps to get
  // there.
  index: (phone) => phone.see('login.screen'),
  '(auth)/login': (phone) => phone.see('login.submit'),

  async '(auth)/register'(phone) {
    await phone.tap('login.register');
    await phone.see('register.submit');
    await phone.tap('register.back');
  },

  async '(auth)/forgot-password'(phone) {
    await phone.tap('login.forgotPassword');
    await phone.see('forgot.submit');
    await phone.tap('forgot.back');
  },

  async '(auth)/reset-password'(phone) {
    await phone.tap('login.forgotPassword');
    await phone.type('forgot.email', SEEDED_MEMBER.email);
    await phone.tap('forgot.getCode');
    // The code is looked up after the tap that requests it, since the argument is evaluated only
    // when this line is reached. It goes into the first box as a whole.
    await phone.type('forgot.otp.0', phone.service.state.mailbox.codeFor(SEEDED_MEMBER.email, 'reset-password') ?? '');
    await phone.tap('forgot.submit');
    await phone.see('reset.submit');
    // The reset screen lies on top of the request for a code, so it takes two steps back to reach
    // sign-in.
    await phone.tap('reset.back');
    await phone.tap('forgot.back');
  },

  async '+not-found'(phone) {
    phone.openLink('no-such-screen');
    // The sign-in screen was in sight before the link, so `see` alone could succeed before the app
    // has dealt with it. This second gives the link time to take effect.
    await phone.pass(1_000);
    await phone.see('login.screen');
  },
};

/** From any of the dashboard's three pages, while connected. */
export const VISITS_OF_A_MEMBER: Visits = {
  async '(app)/dashboard'(phone) {
    await phone.tap('服务器');
    await phone.see('新加坡 01');
    await phone.tap('搜索');
    // The search closes first, then the list.
    await phone.pressBack();
    // The list must still be there after the first press, which shows that only the search was
    // closed.
    await phone.see('新加坡 01');
    await phone.pressBack();
    await phone.see('安全连接中');
    await phone.tap('设置');
    await phone.tap('连接模式');
    // Leaves the connection mode by the page's own button; the system's button then leaves the
    // settings.
    await phone.tap('返回设置');
    await phone.pressBack();
    await phone.see('安全连接中');
  },

  async '(app)/always-on-vpn-guide'(phone) {
    await phone.tap('设置');
    await phone.tap('连接设置');
    await phone.tap('alwaysOnVpnGuide.openVpnSettings');
    await phone.tap('alwaysOnVpnGuide.done');
  },

  async '(app)/device-management'(phone) {
    await phone.tap('设置');
    await phone.tap('账号与装置');
    await phone.see('客厅平板');
    await phone.pressBack();
  },

  async '(app)/diagnostics'(phone) {
    await phone.tap('设置');
    await phone.tap('网络检测');
    await phone.see('正常');
    await phone.tap('诊断工具，网络诊断与高级检测');
    await phone.tap('開始診斷');
    await phone.see('所有 DNS 服務結果一致');
    await phone.tap('複製');
    await phone.see('已複製');
    await phone.tap('確定');
    // Closes only the diagnostic tool. The network check below it is then run again before the
    // second press leaves it.
    await phone.pressBack();
    await phone.tap('重新测试');
    await phone.pressBack();
  },

  async '(app)/logs'(phone) {
    await phone.tap('设置');
    await phone.tap('日志');
    await phone.see('今天');
    await phone.tap('複製日志');
    await phone.see('成功');
    // Both the copy and the upload end in a notice that is confirmed before the visit goes on.
    await phone.tap('確定');
    await phone.tap('上報後台');
    await phone.tap('上傳');
    await phone.see('上報成功');
    await phone.tap('確定');
    await phone.pressBack();
  },

  async '(app)/kelo-store'(phone) {
    await phone.tap('设置');
    await phone.tap('商店');
    await phone.see('两年套餐');
    await phone.pressBack();
  },

  async '(app)/kelo-checkout'(phone) {
    // `openLink` only queues the event; the screen opens while the next awaited step lets time
    // pass. The product in the link decides the term expected below, one year for YEARLY.
    phone.openLink('kelo-checkout?productId=YEARLY');
    await phone.tap('微信支付');
    await phone.see('购买时长：1年 · 不自动续费');
    await phone.pressBack();
  },

  async '(app)/kelo-orders'(phone) {
    await phone.tap('设置');
    await phone.tap('购买记录');
    await phone.see('权益历程');
    await phone.pressBack();
  },

  async '(app)/kelo-cashier'(phone) {
    const { shop, accounts } = phone.service.state;
    // The unpaid order is made at the service first, so that the purchase records have one to
    // continue paying.
    const { orderId } = shop.add(accounts.named(SEEDED_MEMBER.username));
    // Plays the web view asking whether it may load an address. The app's answer lands in
    // `phone.loadAnswers`.
    const follow = (url: string) => phone.hearFrom('embeddedPage', 'topShouldStartLoadWithRequest', { url, lockIdentifier: 1 });
    await phone.tap('设置');
    await phone.tap('购买记录');
    await phone.tap('继续付款');
    await follow('https://bank.test/');
    // The page's script tells of a picture that the member holds down: he pays by saving the QR code.
    await phone.hearFrom('embeddedPage', 'topMessage', { data: JSON.stringify({ t: 'img', src: PICTURE }) });
    await phone.until('the picture can be saved', () => phone.shared.some((uri) => uri.endsWith('.png')));
    // The page's process dies, which must lead to an error screen. The order is still unpaid, so
    // it can be opened a second time below.
    await phone.hearFrom('embeddedPage', 'topRenderProcessGone', { didCrash: false });
    await phone.see('收银台读取失败');
    await phone.pressBack();

    await phone.tap('继续付款');
    await phone.see('embeddedPage');
    // Paid at the service before the page asks for the wallet's address, so the app can find the
    // order settled when it looks.
    shop.pay(orderId);
    await follow('walletpay://pay');
    await phone.see('购买成功，月付套餐已开通');
    await phone.see('安全连接中');
    // The bank's https address may load in the page, the walletpay one may not. The list grows for
    // as long as the process lives, so this holds only if no web view asked earlier on the same
    // phone.
    assert.deepEqual(phone.loadAnswers, [true, false]);
  },

  async '(app)/kelo-history'(phone) {
    await phone.tap('设置');
    await phone.tap('购买记录');
    await phone.tap('权益历程');
    await phone.see('人工发放 · 会员');
    // One press for the history and one for the purchase records beneath it.
    await phone.pressBack();
    await phone.pressBack();
  },

  async '(app)/kelo-usage'(phone) {
    await phone.tap('查看流量记录');
    await phone.see('usage.available');
    await phone.pressBack();
  },

  // The home page offers these two only to a member without a plan.
  async '(app)/redeem-input'(phone) {
    // A link leads here directly, without a button on the home page.
    phone.openLink('redeem-input');
    await phone.type('redeem.code', 'free5gb');
    await phone.tap('确认兑换');
    await phone.see('兑换成功');
    await phone.tap('回到首页');
  },

  async '(app)/redeem-records'(phone) {
    phone.openLink('redeem-records');
    await phone.see('FREE1G');
    await phone.pressBack();
  },
};
