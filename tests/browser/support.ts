/*
 * Helps the tests of logs and reports to read what the service has received and to get through the
 * app's alerts and its log screen.
 */
import type { Page } from 'playwright-core';
import type { LocalService } from '@/tools/service';
import type { JsonRecord } from '@/utils/common/check';
import { button, openTab } from './tunnel';

interface SentReport {
  systemInfo: JsonRecord;
  logs: { content: string }[];
}

export function reportsOf({ state }: LocalService, trigger: string) {
  const reports = state.reports.logReports.filter(({ report }) => report['trigger'] === trigger);
  // The cast checks nothing: a report of another shape shows only when a test reads its fields.
  return reports.map(({ id, report }) => ({ id, ...(report as unknown as SentReport) }));
}

/** Resolves to the alert's text once it is gone again. */
export async function dismissAlert(page: Page, title: string): Promise<string> {
  const alert = page.getByRole('alert', { name: title, exact: true });
  // Read before the button is pressed, since the text goes with the alert.
  const text = await alert.innerText();
  await alert.getByRole('button', { name: '確定' }).click();
  await alert.waitFor({ state: 'detached' });
  return text;
}

export async function openLogs(page: Page): Promise<void> {
  await openTab(page, '设置');
  await button(page, '日志').click();
  await page.getByRole('radio', { name: '今天', checked: true }).waitFor();
}
