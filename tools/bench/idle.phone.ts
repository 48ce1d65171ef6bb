/** Counts what an hour costs in which a member is connected and does nothing, in front of the home page and away from it. */
import { COST_KINDS, type Cost, type CostKind } from '@/tests/android/native/runtime';
import { startPhone } from '@/tests/android/phone';
import { SEEDED_MEMBER } from '@/tools/service';
import { HOUR, MINUTE } from '@/tools/service/world';
import { verdict } from './verdict';

/** What apps exchange with their services while the phone lies on the table. */
const IDLE_TRAFFIC = { uplinkPerSecond: 300, downlinkPerSecond: 1_500 };

type Limits = Record<CostKind, number>;

const IN_USE: Limits = {
  // The page shows the seconds of the connection.
  'screen commits': 3_700,
  // Three requests every 30 s ask what the member may still use.
  requests: 420,
  'log bytes': 250_000,
  'storage writes': 10,
};
const IN_BACKGROUND: Limits = { 'screen commits': 30, requests: 25, 'log bytes': 150_000, 'storage writes': 10 };

const sum = (costs: readonly Cost[]) => costs.reduce((total, { amount }) => total + amount, 0);

function printRow(name: string, ...cells: string[]): void {
  console.log(`  ${name.padEnd(60)}${cells.map((cell) => cell.padEnd(32)).join('')}`.trimEnd());
}

/** Prints the two hours beside their limits, and says whether all are met. */
function compare(inUse: readonly Cost[], inBackground: readonly Cost[]): boolean {
  const hours = [
    { costs: inUse, limits: IN_USE },
    { costs: inBackground, limits: IN_BACKGROUND },
  ];
  const row = (name: string, cell: (hour: (typeof hours)[number]) => string) => printRow(name, ...hours.map(cell));

  printRow('an hour connected and idle', 'home page open', 'in the background');
  let areMet = true;
  for (const kind of COST_KINDS) {
    const of = (costs: readonly Cost[]) => costs.filter((cost) => cost.kind === kind);
    row(kind, ({ costs, limits }) => `${sum(of(costs))} ${verdict(sum(of(costs)), limits[kind])}`);
    areMet &&= hours.every(({ costs, limits }) => sum(of(costs)) <= limits[kind]);
    const purposes = new Set(of([...inUse, ...inBackground]).map(({ what }) => what));
    for (const purpose of [...purposes].filter(Boolean).sort()) {
      row(`  ${purpose}`, ({ costs }) => `  ${sum(of(costs).filter(({ what }) => what === purpose))}`);
    }
  }
  return areMet;
}

async function run(): Promise<void> {
  const phone = startPhone();

  async function idleHour(): Promise<Cost[]> {
    const before = phone.costs.length;
    await phone.pass(HOUR);
    return phone.costs.slice(before);
  }

  phone.engine.conditions(IDLE_TRAFFIC);
  phone.openApp();
  await phone.type('login.username', SEEDED_MEMBER.username);
  await phone.type('login.password', SEEDED_MEMBER.password);
  await phone.tap('login.submit');
  await phone.tap('快速连线');
  await phone.see('安全连接中');
  // What the app measures after a connect runs in this time.
  await phone.pass(5 * MINUTE);
  const inUse = await idleHour();
  phone.toBackground();
  const inBackground = await idleHour();
  if (!compare(inUse, inBackground)) process.exitCode = 1;
}

void run();
