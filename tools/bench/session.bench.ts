/**
 * Hands 100,000 lines of the engine's log to all observers, one by one, and compares that with
 * a single pattern, and with the same while the member's run-time detector listens too.
 * What the observers hand on is only counted: the app log's file is not written.
 */
import { createLogWatch } from '@/libs/vedo/log';
import { systemClock } from '@/utils/common/clock';
import { createMemberRtDetector, createMemberRtLineHandler } from '@/utils/member-connection/rt-detector';
import { MEMBER_RT_LINE_PREFILTER } from '@/utils/tunnel/engine';
import { inTurn, LINES_OF_DENIAL, linesOfOutage, linesOfTurn, withColours } from './engine-lines';
import { quickest } from './quickest';
import { against, verdict } from './verdict';

const LINES = 100_000;
/** Of the engine's uptime, so that the lines span a ticket's life and nearly all come after the detector's grace. */
const LINES_A_SECOND = 50;
const MAX_RATIO = 5;
const LEVELS = ['PANIC', 'FATAL', 'ERROR', 'WARN', 'INFO', 'DEBUG', 'TRACE'];

/** One line for each observer that the others give nothing to do. */
const RARE_LINES = [
  'INFO[0031] outbound/urltest[proxy]: urltest selected vless-reality',
  'INFO[0031] outbound/urltest[proxy]: outbound vless-reality unavailable: context deadline exceeded',
  'ERROR[0042] outbound/urltest[google-egress]: outbound hy2-ge-7 unavailable: context deadline exceeded',
  'INFO[0040] [16180339 12ms] outbound/hysteria2[hy2-ge-7]: outbound connection to 203.0.113.9:443',
  'ERROR[0041] [16180339 15ms] connection: open outbound connection: member-v3 entitlement denied',
  'WARN[0041] [16180339 15ms] connection: open outbound connection: connect ticket expired',
];
const RARE_EVERY_TURNS = 50;

interface Log {
  linesOf(turn: number): string[];
  isColoured?: boolean;
  /** How many times as long the lines may take on a phone's script engine while the detector listens. */
  maxDetectorRatio: number;
}

const LOGS: Record<string, Log> = {
  'a good day': { linesOf: linesOfTurn, maxDetectorRatio: 1.5 },
  'the same with colour codes': { linesOf: linesOfTurn, isColoured: true, maxDetectorRatio: 1.5 },
  'an outage': { linesOf: linesOfOutage, maxDetectorRatio: 3 },
  'a denied ticket': { linesOf: () => LINES_OF_DENIAL, maxDetectorRatio: 3 },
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

function messagesOf({ linesOf, isColoured = false }: Log): string[] {
  const messages: string[] = [];
  for (let turn = 0; messages.length < LINES; turn++) {
    const uptime = Math.floor(messages.length / LINES_A_SECOND);
    const lines = [...linesOf(turn), ...(turn % RARE_EVERY_TURNS === 0 ? RARE_LINES : [])];
    messages.push(...lines.map((line) => toMessage(inTurn(line, turn, uptime), isColoured)));
  }
  return messages.slice(0, LINES);
}

let heard = 0;
const hear = () => void heard++;

function observedLog() {
  const log = createLogWatch({
    writeAppLog: hear,
    receiveMarker: hear,
    fireMarker: hear,
    reportDeniedNode: hear,
    egressDied: hear,
  });
  log.authorization.setMemberAuthzDeniedHandler(hear);
  log.staleTicket.setMemberStaleTicketHandler(hear);
  return log;
}

/** Its fetch is never answered, so that it goes on counting every line. */
function logWithDetector() {
  const log = observedLog();
  const stages = new Set<string>();
  const detector = createMemberRtDetector({
    clock: systemClock,
    random: Math.random,
    isBusy: () => false,
    isTeardown: () => false,
    emit: ({ stage }) => stages.add(stage),
    act: hear,
  });
  const handler = createMemberRtLineHandler(detector, log.pool.getMemberRtMainPoolLegCount);
  log.runTimeLines.setMemberRtLineHandler(handler, detector.wantsAnyLine);
  detector.onEvent('connected', { nodeId: 1 });
  return { ...log, detector, hasCounted: () => stages.has('observed') };
}

async function measure(title: string, log: Log): Promise<void> {
  const messages = messagesOf(log);
  const plain = observedLog();
  const watched = logWithDetector();
  const pass = (pattern: RegExp) => () => messages.forEach((message) => void (pattern.test(message) && hear()));
  const { ours, listened, words, rare } = await quickest({
    ours: () => messages.forEach(plain.receive),
    listened: () => messages.forEach(watched.receive),
    words: pass(WANTED_WORDS),
    rare: pass(RARE_TEXT),
  });
  watched.detector.dispose();
  if (!plain.selection.getSelectedSubOutbound() || !plain.egressDial.getMostRecentGeDialLeg() || !watched.hasCounted()) {
    throw new Error('the lines did not reach the observers');
  }
  const withDetector = `${listened.toFixed(1)} ms, ${(listened / ours).toFixed(2)} times as long`;
  const detectorVerdict = 'HermesInternal' in globalThis ? verdict(listened / ours, log.maxDetectorRatio) : '';
  console.log(`  ${LINES} lines of ${title}: ${ours.toFixed(1)} ms, ${((1000 * ours) / LINES).toFixed(1)} µs a line`);
  console.log(`    one pattern, the wanted words: ${against(ours, words)} ${verdict(ours / words, MAX_RATIO)}`);
  console.log(`    one pattern, a rare text:      ${against(ours, rare)}`);
  console.log(`    with the detector listening:   ${withDetector} ${detectorVerdict}`);
}

async function run(): Promise<void> {
  for (const [title, log] of Object.entries(LOGS)) await measure(title, log);
}

// The host build of Hermes says nothing of a rejection that nobody handles.
run().catch((error: unknown) => console.error('  FAILED:', error));
