import { formatAggregateSummary, SingboxBatchAggregator } from './aggregate';
import { classifySingboxLine } from './classify';
import { linesOf, type LineFilter } from './line-filter';

export const DATA_FIELD_LIMIT = 2048;
/** Lines a little over the limit are not worth a cut. */
const SLACK = 200;

/** An engine line as the app log holds it: what stands before its entry, the level and the message. */
const FORWARDED = /^(.* \| \[INFO \] \| \[singbox\] )LogEntry\{Level:(\d+),Message:(.*),\}$/s;

/** Cuts what follows the last separator of a long app-log line. */
export function truncateAppLogDataField(line: string, limit = DATA_FIELD_LIMIT): string {
  if (line.length <= limit + SLACK) return line;
  const separator = line.lastIndexOf(' | ');
  const start = separator + 3;
  const length = line.length - start;
  if (separator < 0 || length <= limit) return line;
  return `${line.slice(0, start + limit)}...[truncated ${limit}/${length} bytes]`;
}

/** Filters the engine's lines among those of the app log and cuts long data. */
export class AppLogFilter implements LineFilter {
  private readonly routine = new SingboxBatchAggregator();
  private endsWithNewline = false;

  constructor(private readonly limit: number) {}

  read(lines: string): string[] {
    const now = Date.now();
    this.endsWithNewline = lines.endsWith('\n');
    return linesOf(lines)
      .map((line) => this.judge(line, now))
      .filter((line) => line !== null);
  }

  finish(): string[] {
    const summaries = this.routine.flushAll().map((summary) => `[singbox-summary-flush] ${formatAggregateSummary(summary)}`);
    return this.endsWithNewline ? ['', ...summaries] : summaries;
  }

  private judge(line: string, now: number): string | null {
    const [, start = '', level, message = ''] = (line.endsWith(',}') && FORWARDED.exec(line)) || [];
    if (level === undefined) return truncateAppLogDataField(line, this.limit);
    const is = classifySingboxLine(Number(level), message);
    if (is.kind === 'keep') return truncateAppLogDataField(line, this.limit);
    const summary = is.kind === 'aggregate' ? this.routine.ingest(is.aggregateGroup, line, now) : null;
    return summary && start + formatAggregateSummary(summary);
  }
}
