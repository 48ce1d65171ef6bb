import { configContainsProfileToken, replaceProfileToken } from './profile-token';

const withToken = (token: string) => ({ outbounds: [{ token }, { token: { token } }, { token: '' }] });

test('every token is replaced in a copy, and a text stays a text', () => {
  const profile = withToken('old');
  expect(configContainsProfileToken(profile)).toBe(true);
  expect(replaceProfileToken(profile, 'new')).toEqual(withToken('new'));
  expect(replaceProfileToken(JSON.stringify(profile), 'new')).toBe(JSON.stringify(withToken('new')));
  expect(profile).toEqual(withToken('old'));
});

test.each([
  ['{', '無法解析'],
  ['{"outbounds":[{"token":""}]}', '未找到可刷新 token'],
])('%s has no token to replace', (profile, message) => {
  expect(configContainsProfileToken(profile)).toBe(false);
  expect(() => replaceProfileToken(profile, 'new')).toThrow(message);
});
