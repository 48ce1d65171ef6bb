/*
 * Holds isSignedWith against signatures made by Node's own Ed25519. The native part is set to
 * agree to everything, so each refusal comes from the check in script.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import { native } from '@/tests/platform/native-modules';
import { base64UrlDecode, hexEncode, utf8Encode } from '@/utils/common/codec';
import { isSignedWith } from './signature';

/** The number of points that a signature's second half counts in, in little-endian bytes. */
const ORDER = [...Buffer.from('edd3f55c1a631258d69cf7a2def9de14', 'hex'), ...Array<number>(15).fill(0), 0x10];
const HALF = ORDER.length;

const { privateKey, publicKey } = generateKeyPairSync('ed25519');
/**
 * In a JWK, x is the bare 32-byte key in Base64url, a form that isSignedWith reads.
 */
const own = publicKey.export({ format: 'jwk' }).x ?? '';
const stranger = generateKeyPairSync('ed25519').publicKey.export({ format: 'jwk' }).x ?? '';
const message = utf8Encode('record');
const signature = Uint8Array.from(sign(null, message, privateKey));

const withByte = (at: number, change: number) => signature.map((byte, index) => (index === at ? byte ^ change : byte));

/** The same signature to whoever does the sum without looking at its size. */
function withOrderAdded(): Uint8Array {
  // Adds byte by byte from the lowest: a sum of 0x1f5 leaves 0xf5 and carries 1. The result fits,
  // as both numbers are below 2^253. It solves the same equation, yet the standard demands a
  // second half below the order.
  let carry = 0;
  return signature.map((byte, at) => {
    if (at < HALF) return byte;
    const sum = byte + (ORDER[at - HALF] ?? 0) + carry;
    carry = sum >> 8;
    return sum & 0xff;
  });
}

// The key that is no point still has 32 bytes, so it passes the length check and fails in verify.
test.each<[string, boolean, string, Uint8Array, Uint8Array]>([
  ['the right signature', true, own, message, signature],
  ['the key in hex', true, hexEncode(base64UrlDecode(own)), message, signature],
  ['another message', false, own, utf8Encode('recorD'), signature],
  ['another key', false, stranger, message, signature],
  ['a key that is no point of the curve', false, `02${'00'.repeat(31)}`, message, signature],
  ['a key that is too short', false, own.slice(0, -2), message, signature],
  ['a changed first half', false, own, message, withByte(0, 1)],
  ['a changed second half', false, own, message, withByte(HALF, 1)],
  ['a second half that is too large', false, own, message, withOrderAdded()],
  ['a signature that is too short', false, own, message, signature.subarray(1)],
])('%s: %s', async (_, isRight, key, text, signed) => {
  native.box = { verifyDnsTxtSignature: async () => true };
  expect(await isSignedWith(key, text, signed)).toBe(isRight);
});
