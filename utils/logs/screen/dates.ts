const DAY_MS = 86_400_000;

/** As the log files are named. */
export const utcDate = (time: number) => new Date(time).toISOString().slice(0, 10);

export function formatDateDisplay(date: string, now: number): string {
  if (date === utcDate(now)) return '今天';
  if (date === utcDate(now - DAY_MS)) return '昨天';
  const [, month, day] = date.split('-').map(Number);
  return `${month}/${day}`;
}
