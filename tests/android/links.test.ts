/*
 * Opens the app on a played phone with odd links and checks that a known text or screen still
 * comes up. The first test runs signed out, the second after a sign-in, each on a phone of its
 * own.
 */
import { test } from 'node:test';
import { SEEDED_MEMBER } from '@/tools/service';
import { startPhone } from './phone';

/**
 * A repeated key, a key that plain objects inherit as a method, and an escape cut short, which
 * `decodeURIComponent` refuses.
 */
const QUERIES = ['email=a&email=b', 'toString=1', 'email=%E0%A4%A'];

const RESET = 'reset-password?email=stranger@veltrane.test&code=123456';
const LINKS_TO_THE_START = [
  '(app)?state=a&state=b',
  `kelo-history?${'a&'.repeat(500)}`,
  RESET,
  `/${RESET}`,
  `(auth)/${RESET}`,
  // The router opens the address in such a link.
  `expo-development-client?url=${encodeURIComponent(`veltrane://${RESET}`)}`,
];

test('no link brings the app down', async () => {
  const phone = startPhone();
  phone.openApp();
  await phone.see('login.screen');
  for (const query of QUERIES) {
    phone.openLink(`forgot-password?${query}`);
    await phone.tap('forgot.submit');
    await phone.see('请输入有效的邮箱地址');
    await phone.tap('forgot.back');
  }
});

test('a link leads a member to the screen that it names, or to the start', async (t) => {
  const phone = startPhone();
  phone.openApp();
  await phone.type('login.username', SEEDED_MEMBER.username);
  await phone.type('login.password', SEEDED_MEMBER.password);
  await phone.tap('login.submit');
  await phone.see('快速连线');
  for (const link of LINKS_TO_THE_START) {
    await t.test(link.slice(0, 80), async () => {
      // Leaves the start first, so that seeing it afterwards is the work of the link under test.
      phone.openLink('redeem-records');
      await phone.see('领取记录');
      phone.openLink(link);
      await phone.see('快速连线');
    });
  }
});
