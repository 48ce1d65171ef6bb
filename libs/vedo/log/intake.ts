import { parseSingboxStderrLine, routineGroupAt, withoutColours } from '@/utils/engine-log';
import { quietly } from '../quietly';
import type { AppLogWriter } from './app-log';
import { EGRESS_MARK } from './egress-dial';
import type { EngineLine, LineObserver } from './engine-line';
import { MARKER_PREFIX } from './marker-line';
import type { RunTimeLines } from './run-time-lines';

const ENGINE_PREFIX = '[singbox] ';
/** The engine wraps most lines in "LogEntry{Level:4,Message:…,}". */
const ENTRY = `${ENGINE_PREFIX}LogEntry{Level:`;
const ENTRY_MESSAGE = ',Message:';
const ENTRY_END = ',}';
const ZERO = 0x30;
const INFO_LEVEL = 4;

interface Listeners {
  observers: readonly LineObserver[];
  runTimeLines: RunTimeLines;
  appLog: AppLogWriter;
  receiveMarker(line: string): void;
}

/**
 * Takes the engine's log events one by one. A busy tunnel writes thousands of lines a
 * second, nearly all of them routine: one look tells those, and most have no other reader.
 */
export function createLogIntake({ observers, runTimeLines, appLog, receiveMarker }: Listeners) {
  function observe(line: EngineLine): void {
    for (const observer of observers) quietly(observer, line);
  }

  function readText(text: string, line: string, entryLevel: number | null): void {
    const group = routineGroupAt(text, 0);
    runTimeLines.offer(line, group !== null);
    if (group !== null) {
      if (group === 'urltest-available' || text.includes(EGRESS_MARK)) observe({ text, level: INFO_LEVEL });
      appLog.count(group, line);
      return;
    }
    const level = entryLevel ?? parseSingboxStderrLine(text)?.level ?? INFO_LEVEL;
    const entry = { text: withoutColours(text), level };
    observe(entry);
    appLog.judge(entry, line);
  }

  function readEntry(message: string): void {
    const start = message.indexOf(ENTRY_MESSAGE) + ENTRY_MESSAGE.length;
    const end = message.endsWith(ENTRY_END) ? message.length - ENTRY_END.length : message.length;
    const level = message.charCodeAt(ENTRY.length) - ZERO;
    readText(message.slice(start, end), message.slice(ENGINE_PREFIX.length), level);
  }

  return function receive(message: string): void {
    if (message.startsWith(ENTRY)) return readEntry(message);
    const isEngines = message.startsWith(ENGINE_PREFIX);
    const line = isEngines ? message.slice(ENGINE_PREFIX.length) : message;
    if (line.startsWith(MARKER_PREFIX)) receiveMarker(line);
    else if (isEngines) readText(line, line, null);
  };
}
