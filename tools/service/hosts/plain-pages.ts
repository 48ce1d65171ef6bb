import { CONNECTIVITY_SITES } from '@/settings/connectivity';
import { PUBLISHED_WEBSITES } from '../published';
import type { Stage } from './stage';

/** Sites of which the app only asks that they answer. */
export function playPlainPages({ play }: Stage): void {
  const sites = [...PUBLISHED_WEBSITES, ...CONNECTIVITY_SITES.map(({ url }) => url)];
  play(sites, ({ host }) => ({ status: 200, body: `This is where ${host} would be.` }));
}
