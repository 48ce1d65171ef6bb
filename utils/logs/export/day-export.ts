import { appInfo } from '@/platform/app-info';
import { logger } from '@/utils/logger';
import { countFilledLines } from './measure';

/** One UTC date's logs behind a header, as they may leave the phone; null when there are none. */
export async function buildDayExport(date: string, now: number): Promise<{ text: string; lines: number } | null> {
  const log = await logger.getLogsByDate(date);
  if (!log) return null;
  const lines = await countFilledLines(log);
  const header = [
    '=== Debug Log Export ===',
    `Date: ${date}`,
    `Exported: ${new Date(now).toISOString()}`,
    `Platform: android ${appInfo.apiLevel() ?? 'unknown'}`,
    `Total Lines: ${lines}`,
    '========================',
  ];
  return { text: `${header.join('\n')}\n\n${log}`, lines };
}
