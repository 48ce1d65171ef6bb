/** Hands 100,000 lines of the engine's log to all observers, one by one, and compares that with a single pattern. */
import { createLogWatch } from '@/libs/vedo/log';
import { linesOfTurn } from './engine-lines';
import { quickest } from './quickest';

const LINES = 100_000;
const LEVELS = ['PANIC', 'FATAL', 'ERROR', 'WARN', 'INFO', 'DEBUG', 'TRACE'];

/** Any reader of these lines has to look for colour codes first. */
const COLOUR_CODES = /\u001b\[[\d;]*m|\[[\d;]+m/;
/** The least that a pattern takes: the script engines hardly look at lines without its first letters. */
const RARE_TEXT = /outbound\/urltest\[[^\]]*\]: outbound \S+ unavailable:/;

/** The line as the event brings it: a text of its own, no view of a longer one. */
function toMessage(line: string): string {
  const level = LEVELS.findIndex((name) => line.startsWith(name));
  return JSON.parse(JSON.stringify(`[singbox] LogEntry{Level:${level},Message:${line},}`)) as string;
}

async function run(): Promise<void> {
  const messages: string[] = [];
  for (let turn = 0; messages.length < LINES; turn++) messages.push(...linesOfTurn(turn).map(toMessage));
  messages.length = LINES;

  let heard = 0;
  const hear = () => void heard++;
  const log = createLogWatch({
    writeAppLog: hear,
    receiveMarker: hear,
    reportDeniedNode: hear,
    egressDied: hear,
    isPausedForLoginPage: () => false,
  });
  log.runTimeLines.setMemberRtLineHandler(hear, () => false);

  const pass = (pattern: RegExp) => () => messages.forEach((message) => void (pattern.test(message) && hear()));
  const { ours, colours, rare } = await quickest({
    ours: () => messages.forEach(log.receive),
    colours: pass(COLOUR_CODES),
    rare: pass(RARE_TEXT),
  });
  const compare = (ms: number) => `${ms.toFixed(1)} ms, so ours takes ${(ours / ms).toFixed(1)} times as long`;
  console.log(`  ${LINES} lines through all observers: ${ours.toFixed(1)} ms`);
  console.log(`  one pattern, colour codes: ${compare(colours)} (at most 5)`);
  console.log(`  one pattern, a rare text:  ${compare(rare)}`);
}

void run();
