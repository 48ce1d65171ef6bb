import { fireMarker } from '@/utils/fire-marker';

export const PROBE_USER_AGENT =
  'Mozilla/5.0 (Linux; Android 14; Pixel 7 Pro) AppleWebKit/537.36 (KHTML, like Gecko) ' +
  'Chrome/133.0.0.0 Mobile Safari/537.36';

/** Sites answer a probe as they answer a member's browser only when it looks like one. */
export const PROBE_HEADERS = Object.freeze({
  'User-Agent': PROBE_USER_AGENT,
  'Accept-Language': 'zh-CN,zh;q=0.9,en;q=0.8',
});

/** For a probe that asks for a page, and wants it from the site itself. */
export const PAGE_HEADERS = Object.freeze({
  ...PROBE_HEADERS,
  Accept: 'text/html,application/xhtml+xml,application/xml;q=0.9,*/*;q=0.8',
  'Cache-Control': 'no-cache',
});

const announced = new Set<string>();

/** Tells, once a process for each probe, that the probe sends these headers. */
export function fireProbeHeadersApplied(probeName: string): void {
  if (announced.has(probeName)) return;
  announced.add(probeName);
  fireMarker('sprint27-a8-probe-headers-applied', { probeName, headerCount: Object.keys(PROBE_HEADERS).length });
}
