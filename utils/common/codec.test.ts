/*
 * Checks the codecs against Node's Buffer and by round trips, and that malformed text throws.
 */
import { base64Decode, base64Encode, base64UrlDecode, base64UrlEncode, hexDecode, hexEncode, utf8Decode, utf8Encode } from './codec';

// Lengths from zero to three bytes cover each amount of padding.
test.each(['', 'a', 'ab', 'abc', '線路 ✓', '\u0000ÿ'])('%j survives every written form', (text) => {
  const bytes = utf8Encode(text);
  expect(base64Encode(bytes)).toBe(Buffer.from(text).toString('base64'));
  expect(base64UrlEncode(bytes)).toBe(Buffer.from(text).toString('base64url'));
  expect(utf8Decode(base64Decode(base64Encode(bytes)))).toBe(text);
  expect(utf8Decode(base64UrlDecode(base64UrlEncode(bytes)))).toBe(text);
  expect(hexDecode(hexEncode(bytes))).toEqual(bytes);
});

test('text that is no Base64 or hex is refused', () => {
  expect(() => base64Decode('ab*d')).toThrow();
  // Five letters leave one over, and its 6 bits cannot fill a byte.
  expect(() => base64Decode('abcde')).toThrow();
  expect(() => hexDecode('abc')).toThrow();
});
