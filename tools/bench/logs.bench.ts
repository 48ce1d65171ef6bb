/** Filters and redacts 4 MiB of engine log as a log report does, and compares that with a single pattern. */
import { filterLongStderrText } from '@/utils/engine-log';
import { KEY_WORDS, redactLongLogText } from '@/utils/redaction';

const SIZE = 4 * 1024 * 1024;
const MEASURE_MS = 6_000;

/** In ms; only some engines tell fractions. */
const now = () => (typeof performance === 'undefined' ? Date.now() : performance.now());

/** What the engine writes for each connection of a device. */
const CONNECTION = [
  'INFO[0012] [31415926 0ms] inbound/tun[tun-in]: inbound connection from 172.19.0.1:43210',
  'INFO[0012] [31415926 0ms] inbound/tun[tun-in]: inbound connection to 142.250.1.100:443',
  'DEBUG[0012] [31415926 1ms] router: sniffed protocol: tls, domain: www.example.com',
  'DEBUG[0012] [31415926 1ms] router: match[7] inbound=tun-in => route(proxy)',
  'DEBUG[0012] [27182818 2ms] dns: exchanged A www.example.com. 300 IN A 142.250.1.100',
  'INFO[0013] [31415926 2ms] outbound/vless[vless-fb-2]: outbound connection to www.example.com:443',
  'DEBUG[0014] [31415926 5ms] connection: connection upload finished',
  'DEBUG[0014] [31415926 5ms] connection: connection download closed',
];

/** What it writes now and then, a credential among it. */
const EVENTS = [
  'INFO[0013] outbound/urltest[proxy]: outbound sk6-direct available: 132ms',
  'ERROR[0013] [27182818 5s] connection: open outbound connection: dial tcp 203.0.113.9:443: i/o timeout',
  'INFO[0014] network: updated default interface wlan0, index 24',
  'WARN[0014] outbound/vless[vless-fb-2]: refused: {"uuid":"2f1c9a52-0d4e-4a53-9a3e-0c7be12f3a11","port":443}',
  'TRACE[0015] cache-file: saved selected outbound',
];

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
    const page = [...CONNECTION, EVENTS[turn % EVENTS.length]].map((line) => `${time} ${line}`);
    lines.push(...page);
    length += page.join('\n').length + 1;
  }
  return lines.join('\n');
}

/**
 * The quickest run of each work. They take turns, so that whatever else the machine does
 * meets them all, and it can only add time.
 */
async function quickest<Name extends string>(works: Record<Name, () => unknown>): Promise<Record<Name, number>> {
  const names = Object.keys(works) as Name[];
  const times = Object.fromEntries(names.map((name) => [name, Infinity])) as Record<Name, number>;
  const end = Date.now() + MEASURE_MS;
  while (Date.now() < end) {
    for (const name of names) {
      const start = now();
      await works[name]();
      times[name] = Math.min(times[name], now() - start);
    }
  }
  return times;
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
