import { isStagedErrorCode, redactInChunks, redactLogText, redactLogValue, redactLongLogText, type RedactionMode } from '.';

const JWT = 'eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxMjM0In0.c2lnbmF0dXJlLXRleHQ';

test.each<[RedactionMode, string, string]>([
  ['admin', 'import VLESS://id@host:443?x=1#a now', 'import [REDACTED_PROTOCOL_URI] now'],
  ['admin', 'Authorization: Bearer abcdefgh.123', 'Authorization: [REDACTED] [REDACTED]'],
  ['admin', `sent ${JWT}, basic dXNlcjpwYXNz and vt_AbCd/1234==.`, 'sent [REDACTED_JWT], Basic [REDACTED] and [REDACTED_CT_TICKET].'],
  ['admin', 'server=a.example port=443 deviceId=d1', 'server=a.example port=443 deviceId=d1'],
  ['public', 'server=a.example port=443 clientip : 10.0.0.1', 'server=[REDACTED] port=[REDACTED] clientip : [REDACTED]'],
  ['admin', '{"token":"a b","n":1}', '{"token":[REDACTED],"n":1}'],
  ['admin', "secret='a b' uuid={a:1, b:2} x", 'secret=[REDACTED] uuid=[REDACTED] x'],
  ['admin', 'token: secret = 5', 'token: [REDACTED] = 5'],
  ['admin', 'token:\npassword', 'token:\npassword'],
  // An escaped quote does not end a value.
  ['admin', '{"password":"ab\\"cd","n":1}', '{"password":[REDACTED],"n":1}'],
  ['admin', '{"password":"ab\\\\","n":"cd"}', '{"password":[REDACTED],"n":"cd"}'],
  ['admin', 'password="a b\\" retry', 'password=[REDACTED] retry'],
  ['admin', 'body="{\\"password\\":\\"a b\\",\\"n\\":1}"', 'body="{\\"password\\":[REDACTED],\\"n\\":1}"'],
  ['admin', '"{\\"token\\":\\"a\\\\\\"b c\\",\\"n\\":1}"', '"{\\"token\\":[REDACTED],\\"n\\":1}"'],
  ['admin', '{"note":"token=\\"a b","n":1}', '{"note":"token=[REDACTED]","n":1}'],
])('%s: %s', (mode, text, redacted) => expect(redactLogText(text, mode)).toBe(redacted));

test('key names hide whole values, and depth has an end', () => {
  const nested = { a: { b: { c: { d: { e: { f: 1 }, n: 1 } } } } };
  const value = { Token: null, hasUuid: true, uuid: 'u', ips: [{ x: 'password=1' }], profiles: [{}], nested };
  expect(redactLogValue(value, '', 0, 'admin')).toEqual({
    Token: '[REDACTED]',
    hasUuid: true,
    uuid: '[REDACTED]',
    ips: [{ x: 'password=[REDACTED]' }],
    profiles: '[REDACTED]',
    nested: { a: { b: { c: { d: { e: '[REDACTED_DEPTH]', n: 1 } } } } },
  });
  expect(redactLogValue({ hasUuid: true, description: 1, n: undefined })).toEqual({
    hasUuid: '[REDACTED]',
    description: '[REDACTED]',
    n: undefined,
  });
  expect(redactLogValue({ hasUuid: 'yes' }, '', 0, 'admin')).toEqual({ hasUuid: '[REDACTED]' });
});

test('an error keeps its name and loses its secrets', () => {
  const error = Object.assign(new TypeError('token=abc'), { extra: 'x' });
  const stack = expect.stringMatching(/^TypeError: token=\[REDACTED\]\n +at /);
  expect(redactLogValue(error)).toEqual({ name: 'TypeError', message: 'token=[REDACTED]', stack });
});

test('codes of failed connects stay readable as the last error only', () => {
  const code = 'TICKET_CONFIG:DEVICE_LIMIT_REACHED';
  expect(redactLogValue({ lastError: code, other: code }, '', 0, 'admin')).toEqual({
    lastError: code,
    other: 'TICKET_CONFIG:[REDACTED]',
  });
  expect(redactLogValue(code, 'lastError')).toBe('TICKET_CONFIG:[REDACTED]');
  expect(['NODES:HTTP_503', 'NODES:', 'OTHER:HTTP_503', 'NODES:http', `NODES:${'A'.repeat(65)}`].map(isStagedErrorCode)).toEqual([
    true,
    false,
    false,
    false,
    false,
  ]);
});

test('long texts are redacted in pieces of whole lines, with the same result', async () => {
  const lines = 'token="a b" and more\n'.repeat(120_000);
  const pieces: string[] = [];
  redactInChunks(lines, (piece) => {
    pieces.push(piece);
    return piece;
  });
  expect(pieces).toHaveLength(3);
  expect(pieces.every((piece) => piece.endsWith('\n') && piece.length <= 1_000_000)).toBe(true);
  const redacted = 'token=[REDACTED] and more\n'.repeat(120_000);
  expect(redactLogText(lines, 'admin') === redacted).toBe(true);
  expect((await redactLongLogText(lines, 'admin')) === redacted).toBe(true);
});
