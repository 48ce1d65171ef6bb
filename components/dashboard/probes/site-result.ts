/*
 * Turns one probe result into display text: a verdict with icon and colour, and a line of figures.
 * The functions keep no state and depend only on the result given.
 */
import { BrandColors } from '@/components/theme';
import type { ContentProbeSiteResult } from '@/utils/probes/records';

const KB = 1024;
const MB = KB * KB;

/**
 * `ok` is looked at first, so an error beside it is ignored. The pattern takes any error that
 * starts like "http_404" or "http_503"; "http_302", an unlisted error and a missing one all end at
 * 失敗.
 */
export function statusForResult({ ok, error = '' }: ContentProbeSiteResult) {
  const { connected: green, warning: amber, danger: red } = BrandColors;
  if (ok) return { icon: '✓', color: green, label: '正常' };
  if (error === 'timeout' || error === 'timeout-body') return { icon: '⏱', color: amber, label: '逾時' };
  if (/^http_[45]/.test(error)) return { icon: '✕', color: red, label: 'HTTP 錯誤' };
  if (error === 'body_too_small') return { icon: '!', color: amber, label: '回應過短' };
  if (error === 'keyword_below_threshold') return { icon: '!', color: amber, label: '內容不符' };
  return { icon: '✕', color: red, label: '失敗' };
}

/**
 * Undefined gives a dash, but 0 gives "0B". Kilobytes are rounded to whole numbers and megabytes
 * to one decimal: 1536 becomes "2KB" and 1572864 becomes "1.5MB".
 */
function formatProbeBytes(count: number | undefined): string {
  if (count === undefined) return '—';
  if (count < KB) return `${count}B`;
  return count < MB ? `${Math.round(count / KB)}KB` : `${(count / MB).toFixed(1)}MB`;
}

/**
 * A missing code takes its separator with it, and so does a time that is missing or 0. For 200,
 * 20480 and 350 the line is "200 · 20KB · 350ms"; with no figures at all it is "—".
 */
export function siteDetail({ httpCode, bodyBytes, elapsedMs }: ContentProbeSiteResult): string {
  const code = httpCode === undefined ? '' : `${httpCode} · `;
  const time = elapsedMs ? ` · ${elapsedMs}ms` : '';
  return code + formatProbeBytes(bodyBytes) + time;
}
