import {
  classifyText,
  formatAggregateSummary,
  SingboxBatchAggregator,
  WARN_LEVEL,
  type AggregateGroup,
  type AggregateSummary,
} from '@/utils/logs/engine-log';
import type { EngineLine } from './engine-line';

/** Writes the engine's telling lines to the app log, and counts of the routine ones. */
export function createAppLogWriter(write: (message: string) => void) {
  const routine = new SingboxBatchAggregator();

  function writeSummary(summary: AggregateSummary | null): void {
    if (summary) write(formatAggregateSummary(summary));
  }

  function count(group: AggregateGroup, line: string): void {
    writeSummary(routine.ingest(group, line));
  }

  return {
    count,

    /** The line is written as it came: log reports recognise it by its form. */
    judge({ level, text }: EngineLine, line: string): void {
      if (text === '') return;
      // An outage writes little else, and these stay whatever they say.
      if (level <= WARN_LEVEL) return write(`[singbox] ${line}`);
      const is = classifyText(level, text.toLowerCase());
      if (is.kind === 'keep') write(`[singbox] ${line}`);
      if (is.kind === 'aggregate') count(is.aggregateGroup, line);
    },

    flush: (): void => routine.flushAll().forEach(writeSummary),
  };
}

export type AppLogWriter = ReturnType<typeof createAppLogWriter>;
