import { boxModule } from '@/platform/native-modules';
import { BUILT_IN_BRAND_ID } from '@/settings/backend';
import { asList, asRecord, asText, parseUrl, type JsonRecord } from '@/utils/common/check';

/** What the native part says about the backend. */
export interface NativeRuntimeConfig {
  /** Base API origin, or the empty text. */
  u: string;
  /** Every built-in API origin once, the base origin first. */
  f: readonly string[];
  /** Brand id. */
  b: string;
  /** Environment, when there is one; "prod" is production. */
  e?: string;
}

/** The native record as it is now. Its values are unchecked. */
export function runtimeRecord(): JsonRecord {
  return asRecord(boxModule()?.rc) ?? {};
}

const isHttpsOrigin = (value: unknown): value is string => typeof value === 'string' && value.startsWith('https://');

export function readNativeRuntimeConfig(): NativeRuntimeConfig {
  const { u, f, b, e } = runtimeRecord();
  const environment = asText(e);
  return {
    u: isHttpsOrigin(u) ? u : '',
    f: [...new Set([u, ...asList(f)].filter(isHttpsOrigin))],
    b: asText(b) ?? BUILT_IN_BRAND_ID,
    ...(environment && { e: environment }),
  };
}

export function configuredApiHostNames(): string[] {
  const names = readNativeRuntimeConfig().f.map((origin) => parseUrl(origin)?.hostname ?? null);
  return names.filter((name): name is string => name !== null && name !== 'localhost');
}
