import { keyValue } from '@/platform/key-value';
import { asFiniteNumber, asList, asRecord, asText, asTrimmedText, parseJson } from '@/utils/common/check';
import { stableStringify } from './canonical-json';
import { isAllowedDohEndpoint } from './hosts';

const KEY = 'dns_txt_discovery_policy_v1';
const POLICIES_MAX = 4;
const NAMES_MAX = 4;
const ENDPOINTS_MAX = 3;
const MIN_AGE_SEC = 60;
const MAX_AGE_SEC = 3600;
const DEFAULT_AGE_SEC = 900;

/** Where to look for signed records, and by whom they must be signed. */
export interface DiscoveryPolicy {
  names: readonly string[];
  dohEndpoints: readonly string[];
  expectedKid: string;
  maxAgeSec: number;
}

/** A record from outside may bring a "toString" of its own, with which no conversion works. */
const isScalar = (value: unknown) => typeof value !== 'object' || value === null;

function toTexts(value: unknown, max: number): string[] {
  return asList(value).filter(isScalar).map((item) => String(item).trim()).filter(Boolean).slice(0, max);
}

function readPolicy(value: unknown): DiscoveryPolicy | null {
  const policy = asRecord(value);
  const names = toTexts(policy?.['names'], NAMES_MAX);
  const dohEndpoints = toTexts(policy?.['dohEndpoints'], ENDPOINTS_MAX).filter(isAllowedDohEndpoint);
  const expectedKid = asTrimmedText(policy?.['expectedKid']);
  const givenAge = policy?.['maxAgeSec'] || DEFAULT_AGE_SEC;
  const age = isScalar(givenAge) ? Number(givenAge) : NaN;
  if (names.length === 0 || dohEndpoints.length === 0 || !expectedKid || Number.isNaN(age)) return null;
  return { names, dohEndpoints, expectedKid, maxAgeSec: Math.min(Math.max(age, MIN_AGE_SEC), MAX_AGE_SEC) };
}

function policyOf(node: unknown): DiscoveryPolicy | null {
  const config = asRecord(parseJson(asText(asRecord(node)?.['config']) ?? ''));
  const policy = asRecord(config?.['dnsTxtDiscovery']);
  return policy?.['enabled'] === true ? readPolicy(policy) : null;
}

/** Keeps the policies of a fresh node list for the day on which no such list can be fetched. */
export async function cacheDnsTxtDiscoveryPolicies(nodes: readonly unknown[], scopeKey: string): Promise<void> {
  const found = nodes.map(policyOf).filter((policy) => policy !== null);
  const distinct = new Map(found.map((policy) => [stableStringify(policy), policy]));
  const policies = [...distinct.values()].slice(0, POLICIES_MAX);
  if (policies.length === 0) return keyValue.remove(KEY);
  await keyValue.set(KEY, JSON.stringify({ scopeKey, fetchedAt: Date.now(), policies }));
}

/** The policies that were kept for this scope and are not too old. Rejects when the store is broken. */
export async function readCachedDiscoveryPolicies(scopeKey: string): Promise<DiscoveryPolicy[]> {
  const text = await keyValue.get(KEY);
  if (!text) return [];
  const stored = asRecord(JSON.parse(text));
  if (stored?.['scopeKey'] !== scopeKey || !Array.isArray(stored['policies'])) return [];
  const ageMs = Date.now() - (asFiniteNumber(stored['fetchedAt']) ?? 0);
  const policies = stored['policies'].map(readPolicy).filter((policy) => policy !== null);
  return policies.filter(({ maxAgeSec }) => ageMs <= maxAgeSec * 1000);
}
