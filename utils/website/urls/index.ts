/*
 * Keeps one WebsiteUrls for the whole app, so that the list it learns and the site it remembers
 * from probing serve every caller of these functions.
 */
import type { WebsiteProbe } from './probe';
import { WebsiteUrls, type WebsitePick } from './website-urls';

export { probeWebsiteUrl, probeWebsiteUrls } from './probe';
export { validateWebsiteUrls } from './validate';

const websiteUrls = new WebsiteUrls();

export const armWebsiteUrls = (): void => websiteUrls.arm();

export const pickWebsiteUrl = (builtInUrl: string): WebsitePick => websiteUrls.pick(builtInUrl);

export function openWebsitePick(builtInUrl: string, probe?: WebsiteProbe, at?: number): Promise<string> {
  return websiteUrls.open(builtInUrl, probe, at);
}
