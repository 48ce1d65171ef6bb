/*
 * Labels a log's date as today, yesterday or month/day without leading zeros: 03-05 reads 3/5.
 */
import { logDateOf } from '@/utils/logger';

const DAY_MS = 86_400_000;

export function formatDateDisplay(date: string, now: number): string {
  if (date === logDateOf(now)) return '今天';
  if (date === logDateOf(now - DAY_MS)) return '昨天';
  const [, month, day] = date.split('-').map(Number);
  return `${month}/${day}`;
}
