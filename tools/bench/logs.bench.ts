/** Filters and redacts 4 MiB of engine log as a log report does, and compares that with a single pattern. */
import { filterLongStderrText } from '@/utils/engine-log';
import { KEY_WORDS, redactLongLogText } from '@/utils/redaction';
import { linesOfTurn } from './engine-lines';
import { quickest } from './quickest';

const SIZE = 4 * 1024 * 1024;

/** The rule that hides values by their key words, as the one pattern that first comes to mind. */
const SECRETS = new RegExp(
  `((?:${KEY_WORDS.admin})["']?\\s*[:=]\\s*)(?:"[^"\\n]*"|'[^'\\n]*'|\\{[^}\\n]*\\}|\\[[^\\]\\n]*\\]|[^\\s,}\\]]+)`,
  'gi',
);
/** About the least that any pattern takes. */
const COLOUR_CODES = /\u001b\[[\d;]*m|\[[\d;]+m/g;

function engineLog(): string {
  const lines: string[] = [];
  for (let length = 0, turn = 0; length < SIZE; turn++) {
    const time = `2024-05-06T09:${String(turn % 60).padStart(2, '0')}:03`;
    const page = linesOfTurn(turn).map((line) => `${time} ${line}`);
    lines.push(...page);
    length += page.join('\n').length + 1;
  }
  return lines.join('\n');
}

/** The longest time for which a timer that is due had to wait while the work went on. */
async function longestStretch(work: () => Promise<unknown>): Promise<number> {
  let longest = 0;
  let last = Date.now();
  let isDone = false;
  const tick = () => {
    longest = Math.max(longest, Date.now() - last);
    last = Date.now();
    if (!isDone) setTimeout(tick, 0);
  };
  setTimeout(tick, 0);
  await work();
  tick();
  isDone = true;
  return longest;
}

async function run(): Promise<void> {
  const log = engineLog();
  const report = async () => redactLongLogText(await filterLongStderrText(log), 'admin');
  const { ours, secrets, colours } = await quickest({
    ours: report,
    secrets: () => log.replace(SECRETS, '$1'),
    colours: () => log.replace(COLOUR_CODES, ''),
  });
  const compare = (ms: number) => `${ms.toFixed(1)} ms, so ours takes ${(ours / ms).toFixed(1)} times as long`;
  console.log(`  filtering and redacting 4 MiB: ${ours.toFixed(1)} ms, longest stretch ${await longestStretch(report)} ms`);
  console.log(`  one replace, secrets by name:  ${compare(secrets)} (at most 5)`);
  console.log(`  one replace, colour codes:     ${compare(colours)}`);
}

void run();
