import { A2_SITE_FAMILY_SUFFIXES, PROBE_SITE_HOSTS, PROBE_VIDEO_ID } from '@/settings/content-probe';
import type { ContentProbeSite } from './types';

type Target = { host: string; label: string; words: readonly string[] };
type Demands = Omit<ContentProbeSite, 'label' | 'url' | 'keyword'>;

/** A service without a page of its own shows by a refusal, too, that it was reached. */
const ANY_SIGN_OF_LIFE = [200, 204, 301, 302, 304, 400, 401, 403, 404, 405];

function site({ host, label, words }: Target, path: string, demands: Demands): ContentProbeSite {
  const pattern = words.map((word) => word.replace(/\W/g, '\\$&')).join('|') || '^$';
  return Object.freeze({ label, url: `https://${host}${path}`, keyword: new RegExp(pattern, 'gi'), ...demands });
}

const hosts = PROBE_SITE_HOSTS;
const service = { minKeywordCount: 1, minBytes: 500, acceptHttpCodes: ANY_SIGN_OF_LIFE };

/** The probed sites by their role. */
export const PROBE_SITES = Object.freeze({
  search: site(hosts.search, '/', { minKeywordCount: 10, minBytes: 5000 }),
  video: site(hosts.video, '/', { minKeywordCount: 10, minBytes: 10_000 }),
  microblog: site(hosts.microblog, '/', { minKeywordCount: 3, minBytes: 2000 }),
  codeHost: site(hosts.codeHost, '/', { minKeywordCount: 50, minBytes: 20_000 }),
  forum: site(hosts.forum, '/', { minKeywordCount: 3, minBytes: 2000 }),
  videoEdge: site(hosts.videoEdge, '/generate_204', { minKeywordCount: 0, minBytes: 0 }),
  updates: site(hosts.updates, '/edgedl/', service),
  thumbnails: site(hosts.thumbnails, `/vi/${PROBE_VIDEO_ID}/default.jpg`, {
    minKeywordCount: 0,
    minBytes: 1500,
    binaryBody: true,
  }),
  playerApi: site(hosts.playerApi, '/youtubei/v1/', service),
});

/** All of them, in the order in which they are probed and shown. */
export const CONTENT_PROBE_SITES: readonly ContentProbeSite[] = Object.freeze(Object.values(PROBE_SITES));

const { search, video, microblog, codeHost, forum, videoEdge, thumbnails } = PROBE_SITES;

export const LIGHT_PROBE_SITES: readonly ContentProbeSite[] = [search, video, codeHost, forum];

/** Sites outside the search engine's families: when they fail too, the fault is not the search engine's. */
export const CONTROL_SITE_LABELS: readonly string[] = [microblog.label, codeHost.label, forum.label];

/** Their answers say nothing about whether a video would play. */
export const SYNTHETIC_ARTIFACT_SITE_LABELS: readonly string[] = [videoEdge.label, thumbnails.label];

/** The known domain that a host or label belongs to, else the host itself. */
export function normalizeSiteFamily(host: string | null | undefined): string {
  if (!host) return 'unknown';
  const name = host.toLowerCase().replace(/\.$/, '');
  const families = A2_SITE_FAMILY_SUFFIXES.filter((family) => name === family || name.endsWith(`.${family}`));
  return families.sort((one, other) => other.length - one.length)[0] ?? name;
}
