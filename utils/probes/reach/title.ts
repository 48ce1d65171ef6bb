import { utf8Decode } from '@/utils/common/codec';
import { inTurn } from '@/utils/common/long-text';

const TITLE = /<title(?:\s[^<>]{0,512})?>([^]{0,200}?)<\/title>/i;
const PIECE_BYTES = 8_192;
/** More than the longest element that the pattern takes, so that none is lost between two pieces. */
const OVERLAP_BYTES = 2_560;

const ANTIBOT_TITLES = [
  /javascript|請開啟|请开启|請啟用|请启用|enable.{0,12}browser/i,
  /verify.{0,12}(human|browser)|robot|are you a human|checking your browser|cloudflare|滑动验证|安全验证/i,
];

/**
 * The first title of at most 200 characters, trimmed; empty when there is none. A phone decodes
 * in script, so a page is decoded piece by piece and no further than to its title.
 */
export function findTitle(page: Uint8Array): Promise<string> {
  return inTurn(async (pause) => {
    for (let from = 0; from < page.length; from += PIECE_BYTES) {
      await pause();
      const title = TITLE.exec(utf8Decode(page.subarray(from, from + PIECE_BYTES + OVERLAP_BYTES)))?.[1];
      if (title !== undefined) return title.trim();
    }
    return '';
  });
}

export const isAntibotTitle = (title: string) => ANTIBOT_TITLES.some((pattern) => pattern.test(title));

/** Lets reports compare titles without holding them. */
export function livestreamDjb2Hash(title: string): number {
  let hash = 5381;
  for (let at = 0; at < title.length; at += 1) hash = (hash * 33 + title.charCodeAt(at)) >>> 0;
  return hash;
}
