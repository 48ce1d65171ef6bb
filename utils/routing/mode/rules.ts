import { fnv1aOfText } from '@/utils/common/hash';

/** "smart" leaves most local networks out of the tunnel, "global" sends everything through it. */
export type RoutingMode = 'smart' | 'global';

export const ROUTING_MODE_DEFAULT: RoutingMode = 'global';
export const LIVE_SUFFIX_MAX = 64;

const LONGEST_NAME = 253;
const LABEL = /^[a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?$/;

/** What a profile build is told of the routing mode. */
export interface ConnectionModeRequest {
  mode: 'smart';
  liveSuffixes: readonly unknown[];
}

export const parseRoutingMode = (value: unknown): RoutingMode => (value === 'smart' ? 'smart' : 'global');

export function resolveSessionRoutingMode(
  effective: RoutingMode | null,
  preferred: RoutingMode,
): { mode: RoutingMode; source: 'effective' | 'preferred_fallback' } {
  return effective === null
    ? { mode: preferred, source: 'preferred_fallback' }
    : { mode: effective, source: 'effective' };
}

function isLiveSuffix(suffix: string): boolean {
  const labels = suffix.split('.');
  const isName = suffix.length <= LONGEST_NAME && labels.length > 1 && labels.every((label) => LABEL.test(label));
  // A last label without a letter would be an IPv4 address.
  return isName && /[a-z]/.test(labels.at(-1) ?? '');
}

/** Host suffixes in their one written form, without repeats. */
export function normalizeLiveSuffixes(list: readonly unknown[]): { suffixes: string[]; dropped: number } {
  const seen = new Set<string>();
  const suffixes: string[] = [];
  let dropped = 0;
  for (const item of list) {
    const suffix =
      typeof item === 'string'
        ? item
            .trim()
            .toLowerCase()
            .replace(/\.+$/, '')
            .replace(/^www\./, '')
        : '';
    if (seen.has(suffix)) continue;
    const isValid = isLiveSuffix(suffix);
    if (isValid) seen.add(suffix);
    if (isValid && suffixes.length < LIVE_SUFFIX_MAX) suffixes.push(suffix);
    else dropped += 1;
  }
  return { suffixes, dropped };
}

/** The members that a routing mode adds to a profile request. */
export function compactConnectionModeFields(request: ConnectionModeRequest | null | undefined): {
  cm?: 'smart';
  lsd?: string[];
} {
  if (request?.mode !== 'smart') return {};
  const { suffixes } = normalizeLiveSuffixes(request.liveSuffixes);
  return { cm: 'smart', ...(suffixes.length > 0 && { lsd: suffixes }) };
}

/** Fingerprint of a text, over its UTF-16 units. */
export function fnv1a32(text: string): string {
  return fnv1aOfText(text).toString(16).padStart(8, '0');
}
