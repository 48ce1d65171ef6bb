import { AppLogFilter, DATA_FIELD_LIMIT } from './app-log-filter';
import { filterLongText, filterText } from './line-filter';
import { StderrFilter } from './stderr-filter';

export { formatAggregateSummary, SingboxBatchAggregator, type AggregateSummary } from './aggregate';
export { truncateAppLogDataField } from './app-log-filter';
export { classifySingboxLine, classifyText, type AggregateGroup } from './classify';
export { INFO_LEVEL, parseSingboxStderrLine, WARN_LEVEL, withoutColours } from './level';
export { routineGroupAt } from './routine-lines';
export { LogThrottle, StatusDedup } from './throttles';
export { formatBatchedFailures, shouldEmitFlowStats } from './worth-logging';

export const filterSingboxStderrText = (text: string): string => filterText(text, new StderrFilter());

export const filterForwardedAppLogText = (text: string, limit = DATA_FIELD_LIMIT): string =>
  filterText(text, new AppLogFilter(limit));

/** The same for logs of megabytes: the event loop is never held for long. */
export const filterLongStderrText = (text: string): Promise<string> => filterLongText(text, new StderrFilter());

export const filterLongAppLogText = (text: string): Promise<string> =>
  filterLongText(text, new AppLogFilter(DATA_FIELD_LIMIT));
