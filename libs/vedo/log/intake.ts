import { INFO_LEVEL, parseSingboxStderrLine, routineGroupAt, withoutColours } from '@/utils/logs/engine-log';
import { quietly } from '../quietly';
import type { AppLogWriter } from './app-log';
import { EGRESS_MARK } from './egress-dial';
import type { EngineLine, LineObserver } from './engine-line';
import { MARKER_PREFIX } from './marker-line';
import type { RunTimeLines } from './run-time-lines';

const ENGINE_PREFIX = '[singbox] ';
/** The engine wraps most lines in "LogEntry{Level:4,Message:…,}". */
const ENTRY = `${ENGINE_PREFIX}LogEntry{Level:`;
const TEXT_IN_ENTRY = ENTRY.length + '4,Message:'.length;
const ENTRY_END = ',}';
const ZERO = 0x30;

interface Listeners {
  observers: readonly LineObserver[];
  runTimeLines: RunTimeLines;
  appLog: AppLogWriter;
  receiveMarker(line: string): void;
  /** Whether an observer asks for a routine line beyond those that it always gets. */
  wantsRoutine(message: string): boolean;
}

/** Takes text and level out of a message, and out of the wrapper where there is one. */
function readMessage(message: string, textAt: number): EngineLine {
  const isWrapped = textAt === TEXT_IN_ENTRY;
  const end = isWrapped && message.endsWith(ENTRY_END) ? message.length - ENTRY_END.length : message.length;
  const text = withoutColours(message.slice(textAt, end));
  if (isWrapped) return { text, level: message.charCodeAt(ENTRY.length) - ZERO };
  return { text, level: parseSingboxStderrLine(text)?.level ?? INFO_LEVEL };
}

/**
 * Takes the engine's log events one by one. A busy tunnel writes thousands of lines a
 * second, nearly all of them routine: one look tells those, and most have no other reader.
 */
export function createLogIntake({ observers, runTimeLines, appLog, receiveMarker, wantsRoutine }: Listeners) {
  function observe(line: EngineLine): void {
    for (const observer of observers) quietly(observer, line);
  }

  function receiveLine(message: string, textAt: number): void {
    const group = routineGroupAt(message, textAt);
    const line = message.slice(ENGINE_PREFIX.length);
    runTimeLines.offer(line, group !== null);
    if (group === null) {
      const entry = readMessage(message, textAt);
      observe(entry);
      appLog.judge(entry, line);
      return;
    }
    const isEgressDial = group === 'connection-lifecycle' && message.includes(EGRESS_MARK);
    if (group === 'urltest-available' || isEgressDial || wantsRoutine(message)) observe(readMessage(message, textAt));
    appLog.count(group, line);
  }

  return function receive(message: string): void {
    if (message.startsWith(ENTRY)) return receiveLine(message, TEXT_IN_ENTRY);
    const isEngines = message.startsWith(ENGINE_PREFIX);
    const markerAt = isEngines ? ENGINE_PREFIX.length : 0;
    if (message.startsWith(MARKER_PREFIX, markerAt)) receiveMarker(message.slice(markerAt));
    else if (isEngines) receiveLine(message, ENGINE_PREFIX.length);
  };
}
