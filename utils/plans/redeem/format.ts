import { twoDigits } from '@/utils/common/two-digits';

const MB_PER_GB = 1024;
const DAY_SECONDS = 86_400;

export function formatTrafficParts(mb: number): { value: string; unit: 'GB' | 'MB' } {
  if (mb >= MB_PER_GB) return { value: (mb / MB_PER_GB).toFixed(1), unit: 'GB' };
  return { value: String(Math.max(0, Math.round(mb))), unit: 'MB' };
}

export function formatTrafficMb(mb: number): string {
  const { value, unit } = formatTrafficParts(mb);
  return value + unit;
}

/** Days, hours and minutes until a time, such as "2d 05:07"; empty without a time. */
export function formatExpiryCountdown(time: string | null | undefined, now = Date.now()): string {
  const end = Date.parse(time ?? '');
  if (Number.isNaN(end)) return '';
  const seconds = Math.max(0, Math.floor((end - now) / 1000));
  const days = Math.floor(seconds / DAY_SECONDS);
  const hours = Math.floor((seconds % DAY_SECONDS) / 3600);
  const minutes = Math.floor((seconds % 3600) / 60);
  return `${days > 0 ? `${days}d ` : ''}${twoDigits(hours)}:${twoDigits(minutes)}`;
}

/** Roughly how long it is until a time, in its largest unit: "约 7 天". */
export function formatValidDuration(time: string | null | undefined, now = Date.now()): string {
  const seconds = (Date.parse(time ?? '') - now) / 1000;
  if (Number.isNaN(seconds)) return '—';
  if (seconds <= 0) return '已到期';
  if (seconds < 60) return `约 ${Math.max(1, Math.round(seconds))} 秒`;
  if (seconds < 3600) return `约 ${Math.round(seconds / 60)} 分钟`;
  if (seconds < DAY_SECONDS) return `约 ${Math.round(seconds / 3600)} 小时`;
  return `约 ${Math.round(seconds / DAY_SECONDS)} 天`;
}

/** The phone's own date and time, such as "2026/03/07 09:05"; empty without a time. */
export function formatRedeemedAt(time: string | null | undefined): string {
  const at = new Date(time ?? '');
  if (Number.isNaN(at.getTime())) return '';
  const date = [String(at.getFullYear()), twoDigits(at.getMonth() + 1), twoDigits(at.getDate())].join('/');
  return `${date} ${twoDigits(at.getHours())}:${twoDigits(at.getMinutes())}`;
}
