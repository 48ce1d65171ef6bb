import { BUILT_IN_BRAND_ID } from '@/settings/backend';
import { OFFICIAL_SITE_ORIGIN } from '@/settings/official-site';
import { currentBrand } from '@/utils/backend/runtime-config';
import { openWebsitePick } from '@/utils/website/urls';

const VISIT = '/?utm_source=apk&utm_medium=app&utm_campaign=official_link';

/** The address of the official web site that answers best from here; null under another brand. */
export async function officialSiteUrl(): Promise<string | null> {
  if (currentBrand() !== BUILT_IN_BRAND_ID) return null;
  return (await openWebsitePick(OFFICIAL_SITE_ORIGIN)) + VISIT;
}
