/** Text, bytes and their written forms, for every part of the app. */
const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/';
const VALUES = new Map([...ALPHABET].map((letter, value) => [letter, value]));

export function utf8Encode(text: string): Uint8Array<ArrayBuffer> {
  return new TextEncoder().encode(text);
}

export function utf8Decode(bytes: Uint8Array): string {
  return new TextDecoder().decode(bytes);
}

export function base64Encode(bytes: Uint8Array): string {
  const parts: string[] = [];
  for (let at = 0; at < bytes.length; at += 3) {
    // Bytes past the end count as zero; their letters are cut off again below.
    const [a = 0, b = 0, c = 0] = [bytes[at], bytes[at + 1], bytes[at + 2]];
    const word = (a << 16) | (b << 8) | c;
    const letters = [18, 12, 6, 0].map((shift) => ALPHABET.charAt((word >> shift) & 63));
    // The single byte of 'a' lacks two: its letters are YQAA, of which YQ stays, followed by ==.
    const missing = Math.max(0, at + 3 - bytes.length);
    parts.push(letters.slice(0, 4 - missing).join('') + '='.repeat(missing));
  }
  return parts.join('');
}

/** Reads Base64 with or without padding and white space. Throws on any other letter. */
export function base64Decode(text: string): Uint8Array<ArrayBuffer> {
  const letters = text.replace(/\s+/g, '').replace(/={1,2}$/, '');
  // Whole bytes leave a remainder of 0, 2 or 3 letters; a single one holds only 6 bits.
  if (letters.length % 4 === 1) throw new Error('invalid Base64 length');
  const bytes = new Uint8Array(Math.floor((letters.length * 3) / 4));
  let word = 0;
  let bits = 0;
  let written = 0;
  for (const letter of letters) {
    const value = VALUES.get(letter);
    if (value === undefined) throw new Error('invalid Base64 letter');
    // At most 6 bits wait here, so 12 are pending after a letter and a width of 16 loses none.
    // Bits left over at the end are dropped.
    word = ((word << 6) | value) & 0xffff;
    bits += 6;
    if (bits < 8) continue;
    bits -= 8;
    bytes[written++] = (word >> bits) & 0xff;
  }
  return bytes;
}

export function base64UrlEncode(bytes: Uint8Array): string {
  return base64Encode(bytes).replace(/\+/g, '-').replace(/\//g, '_').replace(/=+$/, '');
}

export function base64UrlDecode(text: string): Uint8Array<ArrayBuffer> {
  // Plain Base64 letters pass as well, since only - and _ are replaced.
  return base64Decode(text.replace(/-/g, '+').replace(/_/g, '/'));
}

export function hexEncode(bytes: Uint8Array): string {
  // The padding keeps two digits for each byte, as 10 becomes 0a, which hexDecode relies on.
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
}

/** Throws when the text is not whole bytes in hex. */
export function hexDecode(text: string): Uint8Array<ArrayBuffer> {
  // Checked first, because parseInt would turn a pair such as zz into NaN, stored as 0. Empty text
  // passes and gives no bytes.
  if (!/^(?:[0-9a-f]{2})*$/i.test(text)) throw new Error('invalid hex');
  return Uint8Array.from(text.match(/../g) ?? [], (pair) => parseInt(pair, 16));
}
