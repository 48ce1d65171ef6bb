import { asRecord, type JsonRecord } from '@/utils/common/check';

const UNNAMED_NODE = '所選節點';
/** The one entry that stands for the whole pool keeps its name. */
const POOL_NAME = '海外加速';
const PUBLIC_NAME_FIELDS = ['publicName', 'public_name', 'displayName', 'display_name'];

/** Codes such as "hk-12" name a machine and are not for members to see. */
const INTERNAL_NODE_CODE = /\b[a-z]{2,4}-\d+/i;

const REGIONS: readonly { name: string; code?: string; places: RegExp }[] = [
  { name: '香港', code: 'hk', places: /香港/ },
  { name: '台灣', code: 'tw', places: /[台臺][灣湾]/ },
  { name: '日本', code: 'jp', places: /日本/ },
  { name: '美國', code: 'us', places: /美[國国]/ },
  { name: '新加坡', code: 'sg', places: /新加坡/ },
  { name: '澳洲', code: 'au', places: /澳洲|澳大利[亞亚]/ },
  { name: '韓國', code: 'kr', places: /[韓韩][國国]/ },
  { name: '深圳', places: /深圳/ },
  { name: '海外', places: /海外/ },
];

function collapsed(value: unknown): string {
  return typeof value === 'string' ? value.trim().replace(/\s+/g, ' ') : '';
}

const regionOfCode = (code: string) => REGIONS.find((region) => region.code === code.toLowerCase())?.name ?? null;
const regionOfPlace = (text: string) => REGIONS.find(({ places }) => places.test(text))?.name ?? null;

function regionOfInternalCode(name: string): string | null {
  const codes = name.match(/[a-z]+/gi) ?? [];
  return regionOfPlace(name) ?? codes.map(regionOfCode).find((region) => region !== null) ?? null;
}

/** The region that a node row names, or null when it names none that members know. */
export function getPublicNodeRegionName(node: unknown): string | null {
  const region = collapsed(asRecord(node)?.region);
  if (INTERNAL_NODE_CODE.test(region)) return null;
  return regionOfPlace(region) ?? regionOfCode(region);
}

function publicName(row: JsonRecord): string | null {
  const name = PUBLIC_NAME_FIELDS.map((field) => collapsed(row[field])).find((text) => text !== '');
  return name === undefined ? null : (regionOfCode(name) ?? name);
}

/** What members see as the name of a node row. Never empty, and never an internal code. */
export function getPublicNodeDisplayName(node: unknown): string {
  const row = asRecord(node) ?? {};
  const name = collapsed(row.name);
  if (name === POOL_NAME) return name;
  const known = publicName(row) ?? getPublicNodeRegionName(row);
  if (known) return known;
  const readable = INTERNAL_NODE_CODE.test(name) ? regionOfInternalCode(name) : (regionOfCode(name) ?? name);
  return readable || UNNAMED_NODE;
}
