import { sha256 } from '@noble/hashes/sha2.js';
import { hexEncode, utf8Encode } from '@/utils/common/codec';

export function sha256Hex(text: string): string {
  return hexEncode(sha256(utf8Encode(text)));
}

/** 32-bit FNV-1a over any units: callers choose bytes or UTF-16 units. */
export function fnv1a(units: Iterable<number>): number {
  let hash = 0x811c9dc5;
  for (const unit of units) hash = Math.imul(hash ^ unit, 0x01000193) >>> 0;
  return hash;
}

/** The same over a text's UTF-16 units. */
export const fnv1aOfText = (text: string): number => fnv1a(text.split('').map((unit) => unit.charCodeAt(0)));
