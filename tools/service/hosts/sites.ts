import { CONSENT_HOSTS, PROBE_SITE_HOSTS, PROBE_VIDEO_ID } from '@/settings/content-probe';
import { NETWORK_TEST_HOSTS } from '@/settings/network-test';
import type { Reply } from '../exchange';
import type { Stage } from './stage';

/** A page of about `kilobytes` that names `word` ten times in each. */
function page(title: string, word: string, kilobytes: number, status = 200): Reply {
  const paragraph = `<p>This is where ${word} would be.`.padEnd(96) + '</p>';
  const head = `<head><title>${title}</title></head>`;
  const body = `<!doctype html><html>${head}<body>${paragraph.repeat(kilobytes * 10)}</body></html>`;
  return { status, headers: { 'content-type': 'text/html; charset=utf-8' }, body };
}

/** Begins and ends as a JPEG does, and is no valid text in between. */
function thumbnail(): Reply {
  const body = new Uint8Array(2900).fill(0xe4);
  body.set([0xff, 0xd8]);
  body.set([0xff, 0xd9], body.length - 2);
  return { status: 200, headers: { 'content-type': 'image/jpeg' }, body };
}

/** The sites whose content a probe judges. */
export function playSites({ play }: Stage): void {
  const { search, video, microblog, codeHost, forum, videoEdge, updates, thumbnails, playerApi } = PROBE_SITE_HOSTS;
  const notFound = () => page('Error 404 (Not Found)', 'Google', 1, 404);
  // Those of the network test that get no front page below have none.
  play(NETWORK_TEST_HOSTS.map((host) => `https://${host}/`), notFound);
  play(`https://${search.host}/`, () => page('Google', 'Google', 20));
  play(`https://${video.host}/`, () => page('YouTube', 'YouTube', 40));
  play(`https://${microblog.host}/`, () => page('X', 'x.com', 10));
  play(`https://${codeHost.host}/`, () => page('GitHub', 'GitHub', 40));
  play(`https://${forum.host}/`, () => page('Reddit', 'Reddit', 10));
  play(`https://${videoEdge.host}/generate_204`, () => ({ status: 204 }));
  play(`https://${thumbnails.host}/vi/${PROBE_VIDEO_ID}/default.jpg`, thumbnail);

  // These two have no page of their own.
  play([`https://${updates.host}/edgedl/`, `https://${playerApi.host}/youtubei/v1/`], notFound);

  play(CONSENT_HOSTS, () => page('Before you continue to YouTube', 'YouTube', 20));
}
