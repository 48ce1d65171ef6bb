/*
 * Works out the country of a node from its flag and texts, and sorts nodes into groups by that
 * country. Both ways in, the flag lookup and the grouping, go through countryOf, so they share one
 * order of precedence. The grouping first gives each node an identity, then collects nodes under
 * its key, and applies the search once the groups are complete. Taiwan is recognised as a country
 * of its own but has no flag code, so it gets a named group without a picture.
 */
import { type ImageSourcePropType } from 'react-native';

import { type KeloFlagCode, keloFlags } from './assets';

type UnmatchedMode = 'name' | 'other';

export const KELO_UNMATCHED_MODE: UnmatchedMode = 'name';
/**
 * Serves as the key of the group and as the mark by which the sorting finds it.
 */
export const KELO_OTHER_GROUP_KEY = 'other';
export const KELO_OTHER_GROUP_NAME = '其他';
/**
 * The Record type demands a name for each flag code, so a new code does not compile until it has
 * one here. A search looks at these names too.
 */
export const KELO_GROUP_NAMES: Readonly<Record<KeloFlagCode | 'tw', string>> = {
  hk: '香港',
  us: '美国',
  jp: '日本',
  sg: '新加坡',
  uk: '英国',
  au: '澳大利亚',
  tw: '台湾',
  kr: '韩国',
  th: '泰国',
  cn: '中国',
  vn: '越南',
};

type Text = string | null | undefined;

interface GroupableNode {
  flag?: Text;
  name?: Text;
  sub?: Text;
}

export interface KeloCountryGroup<Node> {
  /**
   * Unique within a result: a country code, "name:" with the stripped name, or the key of the
   * "other" group.
   */
  key: string;
  name: string;
  /** Null where there is no flag to show. */
  code: KeloFlagCode | null;
  nodes: Node[];
  /** Those that pass the search. */
  visibleNodes: Node[];
  /** Counts all nodes of the group, also those that a search hides. */
  multi: boolean;
}

const TAIWAN_FLAG = '🇹🇼';
const flagCodes = new Map<string, KeloFlagCode>([
  ['🇺🇸', 'us'],
  ['🇭🇰', 'hk'],
  ['🇯🇵', 'jp'],
  ['🇸🇬', 'sg'],
  ['🇬🇧', 'uk'],
  ['🇦🇺', 'au'],
  ['🇰🇷', 'kr'],
  ['🇹🇭', 'th'],
  ['🇨🇳', 'cn'],
  ['🇻🇳', 'vn'],
]);

interface CountryPattern {
  abbreviations: RegExp;
  words: RegExp;
}

/**
 * An abbreviation must end where it ends. Straight after a Latin letter it counts in capitals only: "ProUS 1" names the
 * country, "Nexus 1" and "North 1" do not.
 */
function pattern(abbreviations: string[], words: RegExp): CountryPattern {
  // For "HK" this gives "HK|(?<![A-Za-z])[Hh][Kk]": capitals anywhere, any case where no Latin
  // letter stands before.
  const forms = abbreviations.map((code) => {
    const anyCase = [...code].map((letter) => `[${letter}${letter.toLowerCase()}]`).join('');
    return `${code}|(?<![A-Za-z])${anyCase}`;
  });
  // The group around the forms makes the lookahead hold for each of them. As \w covers ASCII
  // alone, "GB节点" matches while "HK01" does not. Without a "g" flag, test() keeps no position
  // between calls, so the patterns can be shared.
  return { abbreviations: new RegExp(`(?:${forms.join('|')})(?!\\w)`), words };
}

const taiwan = pattern(['TW'], /台灣|台湾|台北|taiwan|taipei/i);

/** The first match decides. */
const countries: [KeloFlagCode, CountryPattern][] = [
  ['hk', pattern(['HK'], /香港|hong\s?kong/i)],
  ['us', pattern(['US'], /美國|美国|United States|洛杉|buffalo|ashburn|san\s?jose|silicon|seattle|los angeles/i)],
  ['jp', pattern(['JP'], /日本|tokyo|osaka|東京/i)],
  ['sg', pattern(['SG'], /新加坡|singapore/i)],
  ['uk', pattern(['UK', 'GB'], /英國|英国|london|britain/i)],
  ['au', pattern(['AU'], /澳洲|澳大利|sydney|australia/i)],
  ['kr', pattern(['KR'], /韓國|韩国|korea|seoul/i)],
  ['th', pattern(['TH'], /泰國|泰国|曼谷|thailand|bangkok/i)],
  ['cn', pattern(['CN'], /中國|中国|china|beijing|shanghai/i)],
  ['vn', pattern(['VN'], /越南|vietnam|viet\s?nam|hanoi|河內|河内|ho\s?chi|saigon|胡志明/i)],
];

const matches = (text: string) => (country: CountryPattern) =>
  country.abbreviations.test(text) || country.words.test(text);

/**
 * Taiwan comes first, by flag or by text, so "台北 01" stays Taiwan even with the flag of another
 * country. Next a known flag beats the text; an unknown one, such as 🇩🇪, leaves the decision to
 * the text.
 */
function countryOf(flag: Text, text: string): KeloFlagCode | 'tw' | null {
  const found = matches(text);
  if (flag === TAIWAN_FLAG || found(taiwan)) return 'tw';
  return flagCodes.get(flag ?? '') ?? countries.find(([, country]) => found(country))?.[0] ?? null;
}

export function keloFlagCode(node?: { flag?: Text; name?: Text; region?: Text } | null): KeloFlagCode | null {
  // The space keeps the two texts apart: "HK" and "Central" joined directly would put a letter
  // after the abbreviation and hide it.
  const country = countryOf(node?.flag, `${node?.name ?? ''} ${node?.region ?? ''}`);
  return country === 'tw' ? null : country;
}

export function keloFlagAsset(node?: { flag?: Text; name?: Text; region?: Text } | null): ImageSourcePropType | null {
  const code = keloFlagCode(node);
  return code && keloFlags[code];
}

export function keloGroupFlagAsset(group: { code: KeloFlagCode | null }): ImageSourcePropType | null {
  return group.code && keloFlags[group.code];
}

/** "东京 #3" becomes "东京"; a name that is nothing but a number stays. */
export function keloStripTrailingNumber(name: string): string {
  const trimmed = name.trim();
  // Takes off one number with the separators before it: "Node 1 2" becomes "Node 1". If nothing is
  // left, the trimmed name is used.
  return trimmed.replace(/[\s\-_#]*[0-9]+$/, '').trim() || trimmed;
}

export function keloCountryGroupKey(
  node: GroupableNode,
  mode: UnmatchedMode = KELO_UNMATCHED_MODE,
): Pick<KeloCountryGroup<never>, 'key' | 'name' | 'code'> {
  // Reads sub where keloFlagCode reads region, so a node with "Tokyo" in its sub is grouped under
  // Japan.
  const country = countryOf(node.flag, `${node.name ?? ''} ${node.sub ?? ''}`);
  if (country) return { key: country, name: KELO_GROUP_NAMES[country], code: country === 'tw' ? null : country };
  if (mode === 'other') return { key: KELO_OTHER_GROUP_KEY, name: KELO_OTHER_GROUP_NAME, code: null };
  const name = keloStripTrailingNumber(node.name ?? '');
  // The prefix keeps a node called "other 1" from landing on the key of the "other" group.
  return { key: `name:${name}`, name, code: null };
}

/** Groups in the order in which their first node appears, "other" last; groups that a search empties are left out. */
export function buildKeloCountryGroups<Node extends GroupableNode>(
  nodes: readonly Node[],
  { mode = KELO_UNMATCHED_MODE, query = '' }: { mode?: UnmatchedMode; query?: string } = {},
): KeloCountryGroup<Node>[] {
  // A query of nothing but spaces is contained in every group name, so it hides nothing.
  const search = query.trim().toLowerCase();
  const contains = (text: Text) => text?.toLowerCase().includes(search) ?? false;

  const groups = new Map<string, KeloCountryGroup<Node>>();
  for (const node of nodes) {
    const identity = keloCountryGroupKey(node, mode);
    const group = groups.get(identity.key) ?? { ...identity, nodes: [], visibleNodes: [], multi: false };
    // Setting a key again leaves its place in the Map, which is what keeps the groups in order of
    // their first node.
    groups.set(identity.key, group);
    group.nodes.push(node);
  }
  // Needs a pass of its own, as multi depends on the full list of nodes.
  for (const group of groups.values()) {
    group.multi = group.nodes.length > 1;
    // The copy keeps visibleNodes a separate array, so that a change to one list does not reach
    // the other.
    group.visibleNodes = contains(group.name)
      ? [...group.nodes]
      : group.nodes.filter((node) => contains(node.name) || contains(node.sub));
  }

  const shown = [...groups.values()].filter((group) => group.visibleNodes.length > 0);
  const isOther = (group: KeloCountryGroup<Node>) => group.key === KELO_OTHER_GROUP_KEY;
  // Both filters keep the order they find, so this moves the "other" group and nothing else.
  return [...shown.filter((group) => !isOther(group)), ...shown.filter(isOther)];
}
