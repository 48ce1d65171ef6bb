/**
 * Hands 100,000 lines of the engine's log to all observers, one by one, and compares that with
 * a single pattern. What the observers hand on is only counted: the app log's file is not written.
 */
import { createLogWatch } from '@/libs/vedo/log';
import { MEMBER_RT_LINE_PREFILTER } from '@/utils/tunnel/engine';
import { linesOfOutage, linesOfTurn, withColours } from './engine-lines';
import { quickest } from './quickest';

const LINES = 100_000;
const MAX_RATIO = 5;
const LEVELS = ['PANIC', 'FATAL', 'ERROR', 'WARN', 'INFO', 'DEBUG', 'TRACE'];

/** One line for each observer that the others give nothing to do. */
const RARE_LINES = [
  'INFO[0031] outbound/urltest[proxy]: urltest selected vless-reality',
  'ERROR[0042] outbound/urltest[google-egress]: outbound hy2-ge-7 unavailable: context deadline exceeded',
  'INFO[0040] [16180339 12ms] outbound/hysteria2[hy2-ge-7]: outbound connection to 203.0.113.9:443',
  'ERROR[0041] [16180339 15ms] connection: open outbound connection: member-v3 entitlement denied',
  'WARN[0041] [16180339 15ms] connection: open outbound connection: connect ticket expired',
];
const RARE_EVERY_TURNS = 50;

const LOGS: Record<string, { linesOf(turn: number): string[]; isColoured?: boolean }> = {
  'a good day': { linesOf: linesOfTurn },
  'the same with colour codes': { linesOf: linesOfTurn, isColoured: true },
  'an outage': { linesOf: linesOfOutage },
};

/** The yardstick: the words by which the session picks lines for the run-time handler, as one pattern. */
const WANTED_WORDS = new RegExp(MEMBER_RT_LINE_PREFILTER.join('|'));
/** About the least that a pattern takes: the script engines hardly look at lines without its first letters. */
const RARE_TEXT = /outbound\/urltest\[[^\]]*\]: outbound \S+ unavailable:/;

/** The line as the event brings it: a text of its own, no view of a longer one. */
function toMessage(line: string, isColoured: boolean): string {
  const level = LEVELS.findIndex((name) => line.startsWith(name));
  const message = `[singbox] LogEntry{Level:${level},Message:${isColoured ? withColours(line) : line},}`;
  return JSON.parse(JSON.stringify(message)) as string;
}

function messagesOf({ linesOf, isColoured = false }: (typeof LOGS)[string]): string[] {
  const messages: string[] = [];
  for (let turn = 0; messages.length < LINES; turn++) {
    const lines = [...linesOf(turn), ...(turn % RARE_EVERY_TURNS === 0 ? RARE_LINES : [])];
    messages.push(...lines.map((line) => toMessage(line, isColoured)));
  }
  return messages.slice(0, LINES);
}

async function measure(title: string, messages: readonly string[]): Promise<void> {
  let heard = 0;
  const hear = () => void heard++;
  const log = createLogWatch({ writeAppLog: hear, receiveMarker: hear, reportDeniedNode: hear, egressDied: hear });
  log.runTimeLines.setMemberRtLineHandler(hear, () => false);
  log.authorization.setMemberAuthzDeniedHandler(hear);
  log.staleTicket.setMemberStaleTicketHandler(hear);

  const pass = (pattern: RegExp) => () => messages.forEach((message) => void (pattern.test(message) && hear()));
  const { ours, words, rare } = await quickest({
    ours: () => messages.forEach(log.receive),
    words: pass(WANTED_WORDS),
    rare: pass(RARE_TEXT),
  });
  if (!log.selection.getSelectedSubOutbound() || !log.egressDial.getMostRecentGeDialLeg()) {
    throw new Error('the lines did not reach the observers');
  }
  const compare = (ms: number) => `${ms.toFixed(1)} ms, so ours takes ${(ours / ms).toFixed(1)} times as long`;
  const verdict = ours / words <= MAX_RATIO ? 'met' : 'MISSED';
  console.log(`  ${LINES} lines of ${title}: ${ours.toFixed(1)} ms, ${((1000 * ours) / LINES).toFixed(1)} µs a line`);
  console.log(`    one pattern, the wanted words: ${compare(words)} (at most ${MAX_RATIO}: ${verdict})`);
  console.log(`    one pattern, a rare text:      ${compare(rare)}`);
}

async function run(): Promise<void> {
  for (const [title, log] of Object.entries(LOGS)) await measure(title, messagesOf(log));
}

// The host build of Hermes says nothing of a rejection that nobody handles.
run().catch((error: unknown) => console.error('  FAILED:', error));
