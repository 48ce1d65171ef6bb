import { appInfo } from '@/platform/app-info';
import { BUILT_IN_BRAND_ID } from '@/settings/backend';
import { currentBrand } from '@/utils/backend/runtime-config';
import { asRecord, asText } from '@/utils/common/check';

interface BrandMeta {
  id: string;
  buildType: string;
  versionName: string;
  /** 0 when the build does not tell. */
  versionCode: number;
}

export function appVersion(): string {
  return asText(appInfo.version()) ?? '1.0.0';
}

export function brandMeta(): BrandMeta {
  const { id, buildType, versionName, versionCode } = asRecord(appInfo.extra('brandMeta')) ?? {};
  return {
    id: typeof id === 'string' ? id : BUILT_IN_BRAND_ID,
    buildType: typeof buildType === 'string' ? buildType : 'Release',
    versionName: typeof versionName === 'string' ? versionName : appVersion(),
    versionCode: typeof versionCode === 'number' ? versionCode : 0,
  };
}

export function versionLabel(): string {
  const { versionName, versionCode, buildType } = brandMeta();
  return versionCode === 0 ? versionName : [versionName, versionCode, buildType].join(' / ');
}

export function brandDisplayName(): string {
  return 'Veltrane';
}

/** Tells when the native part runs the app under another brand than it was built for. */
export function brandMismatch(): { runtime: string; build: string } | null {
  try {
    const runtime = currentBrand();
    return runtime === BUILT_IN_BRAND_ID ? null : { runtime, build: BUILT_IN_BRAND_ID };
  } catch {
    // Without a readable brand there is nothing to compare.
    return null;
  }
}
