/** Filters and redacts 4 MiB of engine log as a log report does, and compares that with a single pattern. */
import { filterLongStderrText } from '@/utils/logs/engine-log';
import { KEY_WORDS, redactLongLogText } from '@/utils/logger/redaction';
import { linesOfOutage, linesOfTurn, withColours } from './engine-lines';
import { quickest } from './quickest';
import { longestStretch } from './stretch';
import { against, verdict } from './verdict';

const SIZE = 4 * 1024 * 1024;
const MAX_RATIO = 5;
const MAX_STRETCH_MS = 50;

const LOGS: Record<string, (turn: number) => string[]> = {
  'a good day, most lines folded': linesOfTurn,
  'the same with colour codes': (turn) => linesOfTurn(turn).map(withColours),
  'an outage, every line kept': linesOfOutage,
};

/** The yardstick: the one rule of the redaction that hides values by their key words, written as a single pattern. */
const SECRETS = new RegExp(
  `((?:${KEY_WORDS.admin})["']?\\s*[:=]\\s*)(?:"[^"\\n]*"|'[^'\\n]*'|\\{[^}\\n]*\\}|\\[[^\\]\\n]*\\]|[^\\s,}\\]]+)`,
  'gi',
);
/** That yardstick is a slow pattern on Hermes, so one of the quickest stands beside it. */
const COLOUR_CODES = /\u001b\[[\d;]*m|\[[\d;]+m/g;

/** One hour, over and over: building each line anew would leave garbage whose collection is not the report's. */
function engineLog(linesOf: (turn: number) => string[]): string {
  const minutes = Array.from({ length: 60 }, (_, turn) => {
    const time = `2024-05-06T09:${String(turn).padStart(2, '0')}:03`;
    return linesOf(turn).map((line) => `${time} ${line}\n`);
  });
  const hour = minutes.flat().join('');
  return Array.from({ length: Math.ceil(SIZE / hour.length) }, () => hour).join('');
}

async function measure(title: string, log: string): Promise<void> {
  const report = async () => redactLongLogText(await filterLongStderrText(log), 'admin');
  // First, while the code is still cold, as it is for a real report.
  const stretch = await longestStretch(report);
  const { ours, secrets, colours } = await quickest({
    ours: report,
    secrets: () => log.replace(SECRETS, '$1'),
    colours: () => log.replace(COLOUR_CODES, ''),
  });
  console.log(`  4 MiB of ${title}: ${ours.toFixed(1)} ms, ${Math.round((100 * (await report()).length) / log.length)}% left`);
  console.log(`    longest stretch:              ${stretch} ms ${verdict(stretch, MAX_STRETCH_MS)}`);
  console.log(`    one replace, secrets by name: ${against(ours, secrets)} ${verdict(ours / secrets, MAX_RATIO)}`);
  console.log(`    one replace, colour codes:    ${against(ours, colours)}`);
}

async function run(): Promise<void> {
  for (const [title, linesOf] of Object.entries(LOGS)) await measure(title, engineLog(linesOf));
}

// The host build of Hermes says nothing of a rejection that nobody handles.
run().catch((error: unknown) => console.error('  FAILED:', error));
