/** The first match decides. */
const FLAGS: readonly (readonly [RegExp, string])[] = [
  [/香港|HK|hong\s?kong/i, '🇭🇰'],
  [/美國|美国|US\b|United States|洛杉|buffalo|ashburn|san\s?jose|silicon|seattle|los angeles/i, '🇺🇸'],
  [/日本|JP\b|tokyo|osaka|東京/i, '🇯🇵'],
  [/新加坡|SG\b|singapore/i, '🇸🇬'],
  [/英國|英国|UK\b|london|britain/i, '🇬🇧'],
  [/澳洲|澳大利|AU\b|sydney|australia/i, '🇦🇺'],
  [/台灣|台湾|TW\b|taiwan/i, '🇹🇼'],
  [/韓國|韩国|KR\b|korea|seoul/i, '🇰🇷'],
  [/加速|accel|海外/i, '🚀'],
];

/** The emoji before one of the backend's rows. A member's node has none. */
export function keloFlag({ name, region }: { name?: string | null; region?: string | null }): string {
  const text = `${name ?? ''} ${region ?? ''}`;
  return FLAGS.find(([pattern]) => pattern.test(text))?.[1] ?? '🌐';
}
