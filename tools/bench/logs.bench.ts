/** Filters and redacts 4 MiB of engine log as a log report does, and compares that with a single pattern. */
import { filterLongStderrText } from '@/utils/engine-log';
import { redactLongLogText } from '@/utils/redaction';

const SIZE = 4 * 1024 * 1024;
const ROUNDS = 5;
const ROUND_MS = 200;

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

const SECRETS = 'authorization|bearer|token|refresh|password|secret|private_?key|profile|config|outbounds|public_?key|uuid|short_?id';
/** What a log needs at least, each as the one pattern that first comes to mind. */
const SINGLE_PATTERNS: readonly (readonly [string, RegExp])[] = [
  ['colour codes', /\u001b\[[\d;]*m|\[[\d;]+m/g],
  ['secrets by name', new RegExp(`((?:${SECRETS})["']?\\s*[:=]\\s*)(?:"[^"\\n]*"|'[^'\\n]*'|[^\\s,}\\]]+)`, 'gi')],
];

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

/** Mean time of one run, from the quickest of several rounds: other work on the machine only ever adds time. */
async function measure(work: () => unknown): Promise<number> {
  let quickest = Infinity;
  for (let round = 0; round < ROUNDS; round++) {
    const start = Date.now();
    let runs = 0;
    for (; Date.now() - start < ROUND_MS; runs++) await work();
    quickest = Math.min(quickest, (Date.now() - start) / runs);
  }
  return quickest;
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
  const ours = await measure(report);
  console.log(`  filtering and redacting: ${ours.toFixed(1)} ms, longest stretch ${await longestStretch(report)} ms`);
  console.log(`  redacting the whole log: ${(await measure(() => redactLongLogText(log, 'admin'))).toFixed(1)} ms`);
  for (const [name, pattern] of SINGLE_PATTERNS) {
    const single = await measure(() => log.replace(pattern, ''));
    console.log(`  one pattern (${name}): ${single.toFixed(1)} ms, so ${(ours / single).toFixed(2)} times as long (at most 5)`);
  }
}

void run();
