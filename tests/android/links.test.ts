import { test } from 'node:test';
import { startPhone } from './phone';

const QUERIES = ['email=a&email=b', 'toString=1', 'email=%E0%A4%A'];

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
