/*
 * Checks both hashes against known values, the FNV-1a one over UTF-8 bytes.
 */
import { fnv1a, sha256Hex } from './hash';

test('hashes agree with their published vectors', () => {
  expect(sha256Hex('abc')).toBe('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad');
  expect(fnv1a(new TextEncoder().encode('foobar'))).toBe(0xbf9cf968);
});
