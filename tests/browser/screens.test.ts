/*
 * Walks the app through its screens in a browser, checks accessibility at the states where it
 * stops, and measures a few points of layout. Each test opens an app of its own, brings the
 * service or the page into the wanted state, and then acts as a member would. Most stops go
 * through inspect, which waits for an element that proves the state before it judges the page. The
 * layout checks compare places taken before and after a change, or look for texts wider than their
 * boxes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Locator, Page } from 'playwright-core';
import { SEEDED_MEMBER } from '@/tools/service';
import { NODES_ROUTE } from '@/tools/service/nodes';
import { TICKET_ROUTE } from '@/tools/service/tickets';
import { expectAccessible } from './accessibility';
import { openApp, signIn } from './app';
import { button, openTab } from './tunnel';

/**
 * Both names exist only inside the page, so they can be used only in callbacks handed to
 * page.evaluate. The declarations are there for the type checker.
 */
declare const veltranePush: (data: unknown) => void;
declare const veltraneEngine: { conditions(change: { openMs: number }): void };

/**
 * Only the top is rounded: 100.2 and 100.4 compare as equal, while left and right must match
 * exactly. An element that is not visible has no box and fails the assertion.
 */
async function placeOf(view: Locator) {
  const box = await view.boundingBox();
  assert.ok(box);
  return { left: box.x, right: box.x + box.width, top: Math.round(box.y) };
}

/**
 * Left unrounded, because the caller allows for less than a pixel by itself.
 */
async function middleOf(view: Locator) {
  const box = await view.boundingBox();
  assert.ok(box);
  return box.y + box.height / 2;
}

/**
 * The property is passed as an argument because the callback runs in the page and cannot see this
 * function's variables.
 */
const styleOf = (view: Locator, property: string) =>
  view.evaluate((element, name) => getComputedStyle(element).getPropertyValue(name), property);

/** What a member cannot read to its end. */
const cutTexts = (page: Page) =>
  page.evaluate(() => {
    // A text 180 px wide in a box of 150 px is given back by its words, so a failed comparison
    // with an empty list names what was cut.
    const texts = [...document.querySelectorAll('div[dir="auto"]')];
    const isCut = ({ clientWidth, scrollWidth }: Element) => scrollWidth > clientWidth;
    return texts.filter(isCut).map(({ textContent }) => textContent);
  });

/** Waits for the sign of a state, and checks all that is shown with it. */
async function inspect(sign: Locator): Promise<void> {
  // The wait has to come first, or the check would judge the screen that was there before.
  await sign.waitFor();
  await expectAccessible(sign.page());
}

void test("a visitor's screens are accessible", async (t) => {
  const { page, service, visit } = await openApp(t, {
    // Set before the app is open, since the dialog is expected on the very first screen.
    prepare: ({ state }) => void (state.clientConfig.release.status = 'recommend_update'),
  });
  await inspect(page.getByRole('dialog', { name: '有新版本' }));
  const lookOf = (view: Locator) => Promise.all(['height', 'border-radius'].map((name) => styleOf(view, name)));
  // The login form is already rendered behind the dialog, so both buttons can be measured while it
  // is open.
  assert.deepEqual(await lookOf(button(page, '立即更新')), await lookOf(page.getByTestId('login.submit')));
  // Withdrawn before the dialog is put off, so that a configuration fetched again later does not
  // bring it back over the next screens.
  service.state.clientConfig.release.status = 'ok';
  await button(page, '稍後提醒').click();
  await inspect(page.getByTestId('login.screen'));
  assert.equal(await page.getAttribute('html', 'lang'), 'zh-CN');
  await page.getByTestId('login.username').fill('nobody');
  await page.getByTestId('login.password').fill('wrong');
  await page.getByTestId('login.rememberMe').click();
  await page.getByTestId('login.submit').click();
  await inspect(page.getByTestId('login.error'));

  await page.getByTestId('login.register').click();
  await inspect(page.getByTestId('register.screen'));
  assert.deepEqual(await page.getByRole('heading').allInnerTexts(), ['Veltrane']);
  await page.getByTestId('register.username').fill('newcomer');
  await page.getByTestId('register.email').fill('a.rather.long.address@veltrane.test');
  await page.getByTestId('register.getCode').click();
  // The whole code goes into the first cell at once. The password form further down gets its six
  // digits cell by cell, so both ways of entry are used.
  await page.getByTestId('register.otp.0').fill('000000');
  await page.getByTestId('register.password').fill('Secret2026');
  await page.getByTestId('register.confirmPassword').fill('Secret2026');
  await page.getByTestId('register.submit').click();
  await inspect(page.getByTestId('register.error'));
  await page.getByText('a.rather.long.address@veltrane.test').waitFor();
  assert.deepEqual(await cutTexts(page), []);
  // The last cell is measured while only the first is edited: one new digit has to take the mark
  // of refusal off the whole row.
  const refusedEdge = await styleOf(page.getByTestId('register.otp.5'), 'border-color');
  await page.getByTestId('register.otp.0').fill('1');
  assert.notEqual(await styleOf(page.getByTestId('register.otp.5'), 'border-color'), refusedEdge);

  await page.getByTestId('register.back').click();
  await page.getByTestId('login.forgotPassword').click();
  await page.getByTestId('forgot.email').fill(SEEDED_MEMBER.email);
  await page.getByTestId('forgot.getCode').click();
  await inspect(page.getByTestId('forgot.otp.0'));
  for (let cell = 0; cell < 6; cell++) await page.getByTestId(`forgot.otp.${cell}`).fill('0');
  await page.getByTestId('forgot.submit').click();
  await page.getByTestId('reset.newPassword').fill('Secret2026');
  await page.getByTestId('reset.confirmPassword').fill('Secret2026');
  await page.getByTestId('reset.submit').click();
  // With a made-up code the sign to look for is the way back to the former form. The notice of
  // success is therefore reached by its address in the next step.
  await inspect(page.getByTestId('reset.backToForgot'));
  await visit('/login?notice=password-reset-success');
  await inspect(page.getByTestId('login.resetToast'));
});

void test('the home page is accessible in its states, and stands still when the network goes', async (t) => {
  const { page, service } = await openApp(t);
  await signIn(page);
  await inspect(page.getByText('点击连接'));
  await inspect(button(page, '快速连线'));
  // The fault stays until the function returned here is called, so the same button can first be
  // refused and then succeed.
  const allow = service.faults.set(TICKET_ROUTE, { refuse: 'CONCURRENT_CONNECTION_LIMIT' });
  await button(page, '快速连线').click();
  // A translucent colour computes to rgba(...), so this pattern lets only an opaque toast pass.
  assert.match(await styleOf(page.getByTestId('toast.message'), 'background-color'), /^rgb\(/);
  await expectAccessible(page);
  allow();
  // An opening of three seconds leaves time to inspect the passing text before the connected state
  // replaces it.
  await page.evaluate(() => veltraneEngine.conditions({ openMs: 3_000 }));
  await button(page, '快速连线').click();
  await inspect(page.getByText('正在寻找最快线路 · 请稍候'));
  await inspect(page.getByText('安全连接中'));
  // Taken while the network is still there. The notice that comes with its loss must not push the
  // button away.
  const place = await placeOf(button(page, '断开连接'));
  await page.context().setOffline(true);
  await inspect(page.getByText('网络已断开，请检查连接'));
  assert.deepEqual(await placeOf(page.getByRole('button', { name: '断开连接' })), place);
});

void test('the server list, the settings and what they lead to are accessible', async (t) => {
  const { page, service } = await openApp(t);
  // In place before the sign-in, so that the list cannot have been loaded by the time its tab is
  // opened.
  const reviveNodes = service.faults.set(NODES_ROUTE, { status: 404, body: 'gone' });
  const { accounts, memberships } = service.state;
  memberships.of(accounts.named(SEEDED_MEMBER.username)).usedBytes = 1e12;
  await signIn(page);
  await inspect(button(page, '快速连线'));
  await openTab(page, '服务器');
  await inspect(button(page, '重试'));
  // Lifted before the tap, as the retry would otherwise meet the same 404.
  reviveNodes();
  await button(page, '重试').click();
  await button(page, /^香港 \d 条线路/).click();
  await inspect(button(page, /^香港 01/));
  await button(page, /^香港 01/).click();
  await openTab(page, '服务器');
  await button(page, '搜索').click();
  // The keys go to whatever has the focus, so this also needs the search button to have put the
  // cursor into the field.
  await page.keyboard.type('01');
  await inspect(button(page, '清除搜索'));

  await openTab(page, '设置');
  await inspect(page.getByText(/^套餐到期/));
  await button(page, /^连接模式/).click();
  await inspect(page.getByRole('radio', { checked: true }));
  await button(page, '返回设置').click();

  const reviveDevices = service.faults.set('GET /api/v1/account/devices', { status: 404, body: 'gone' });
  await button(page, /^账号与装置/).click();
  await inspect(button(page, '重新加载'));
  reviveDevices();
  await button(page, '重新加载').click();
  await inspect(page.getByText('当前装置'));
  // This dialog and the next are cancelled, which keeps the member signed in for the last step.
  await button(page, '移除 客厅平板').click();
  await inspect(page.getByRole('dialog', { name: '确认移除装置？' }));
  await button(page, '取消').click();
  await button(page, '退出登录').click();
  await inspect(page.getByRole('dialog', { name: '确认退出登录' }));
  await button(page, '取消').click();
  // The session ends at the service before the page is told, so if the app asks the service on
  // hearing the message, it finds the session gone.
  service.state.devices.revokeSignedIn(SEEDED_MEMBER.username);
  await page.evaluate(() => veltranePush({ type: 'member_session_revoked', version: 1 }));
  await inspect(page.getByRole('dialog', { name: '登录已失效' }));
});

void test("a small phone's settings stand still when the end of the plan comes", async (t) => {
  const { page, service } = await openApp(t);
  await page.setViewportSize({ width: 320, height: 568 });
  await signIn(page);
  // The delayed answer lets the page be drawn without the end of the plan. The first place must be
  // taken within that second, or both measurements would see the finished page.
  service.faults.set('GET /api/v1/me/subscription', { delayMs: 1_000 });
  await openTab(page, '设置');
  const below = button(page, /^连接模式/);
  const place = await placeOf(below);
  await page.getByText(/^套餐到期/).waitFor();
  assert.deepEqual(await placeOf(below), place);
});

void test('letters twice as large cut no fact off, and leave the eye in the middle of its field', async (t) => {
  const { page, visit } = await openApp(t);
  await page.addStyleTag({ content: 'input { font-size: 32px !important }' });
  // Distances grow downwards, so a positive result means that the eye sits too high: a field with
  // its middle at 300 and an eye at 296.5 give 3.5 px, which fails.
  const above = (await middleOf(page.getByTestId('login.password'))) - (await middleOf(page.getByTestId('login.password.toggle')));
  assert.ok(Math.abs(above) < 1, `${above} px above`);
  await signIn(page);
  // As few letters fit as on a narrow phone with large ones.
  await page.setViewportSize({ width: 240, height: 640 });
  // Each text belongs to the content of its page. Waiting for it keeps cutTexts from passing a
  // page that has nothing to show yet.
  const facts = {
    '/device-management': '当前装置',
    '/kelo-store': /^有效至/,
    '/redeem-records': /^领取时间/,
    '/kelo-usage': '套餐到期',
  };
  for (const [path, fact] of Object.entries(facts)) {
    await visit(path);
    await page.getByText(fact).first().waitFor();
    assert.deepEqual(await cutTexts(page), [], path);
  }
});

void test('a narrow window has room for an address beside the countdown, and a wide one keeps one column', async (t) => {
  const { page } = await openApp(t);
  await page.setViewportSize({ width: 360, height: 640 });
  await page.getByTestId('login.forgotPassword').click();
  const address = page.getByTestId('forgot.email');
  await address.fill(SEEDED_MEMBER.email);
  await page.getByTestId('forgot.getCode').click();
  await page.getByText(/^重新获取 \(/).waitFor();
  // The countdown must be on show first, because it takes its room from the field. A difference of
  // zero means that the whole address fits.
  assert.equal(await address.evaluate((field) => field.scrollWidth - field.clientWidth), 0);
  await page.getByTestId('forgot.back').click();

  await page.setViewportSize({ width: 1280, height: 800 });
  await signIn(page);
  // The card on the home page sets the measure for the column on every tab.
  const card = await placeOf(button(page, /^选择服务器/));
  for (const name of ['首页', '服务器', '设置']) {
    await openTab(page, name);
    // The top of every page has a button at one end at least.
    for (const control of [page.getByRole('button').first(), page.getByRole('tablist')]) {
      const { left, right } = await placeOf(control);
      // For a card from 400 to 880 a control may reach from 384 to 896. In a window of 1280 px,
      // one that followed the window's edges would fail.
      assert.ok(left >= card.left - 16 && right <= card.right + 16, `${name}: from ${left} to ${right}`);
    }
  }
});
