/*
 * Holds the support table in the architecture document against what the dashboard logs. The rows
 * are parsed once when the module loads, and each gives an origin and at most one log line,
 * perhaps with one field. Each row is then played on a connected dashboard, where the newest
 * marker must carry its origin and no other row's line may be told. The first test ties rows,
 * ROADS and PLAY together, so that none of them can gain an entry alone.
 */
import { readFileSync } from 'node:fs';
import { connectDashboard, logged, moveTo, type ConnectedDashboard } from '@/tests/fixtures/connected-dashboard';
import { pass } from '@/tests/fixtures/dashboard';
import { fired } from '@/tests/fixtures/fired-markers';
import { vedo } from '@/utils/tunnel/engine';
import { ROADS } from './roads';

/** The table by which the support finds out why a tunnel came up: `| why | origin | line, field "value" |`. */
const ROW = /^\| ([^|`]+) \| `(\w+)` \| (?:`([^`]+)`(?:, `(\w+)` "(\w+)")?)?.* \|$/gm;
const TABLE = [...readFileSync('docs/architecture.md', 'utf8').matchAll(ROW)].map(
  ([, why = '', origin = '', line = '', field, value]) => ({ why, origin, line, facts: field ? { [field]: value } : {} }),
);

/**
 * A row without a field has empty facts, so its line matches whatever data it was logged with.
 */
const isTold = ({ line, facts }: (typeof TABLE)[number]) =>
  [...logged(line), ...fired(line)].some((data) => Object.entries(facts).every(([field, value]) => data[field] === value));

const PLAY: Record<string, (screen: ConnectedDashboard) => unknown> = {
  async 'the member tapped connect'({ actions }) {
    await actions.close.handleUserDisconnect();
    void actions.connect.handleStart();
  },
  'the app brought a lost connection back': ({ rebuild }) => rebuild.giveUp(new Error('lost')),
  'the ticket or the plan asked for it': ({ engine }) => engine.log(engine.lines.ticketExpired(1)),
  'another node was chosen': ({ actions }) => actions.switch.handleKeloSelectNode(104),
  'the other routing mode was chosen': ({ actions }) => actions.switch.handleKeloSelectRoutingMode('smart'),
  'no TCP got through the last one'({ engine }) {
    engine.connections('broken', 'ok');
    vedo().runTunTcpSelfcheckNow('open');
  },
  'the phone changed its network': () => moveTo('cellular'),
};

test('the table has every road, and all of it is played here', () => {
  expect([...new Set(TABLE.map(({ origin }) => origin))]).toEqual(Object.keys(ROADS));
  expect(TABLE.map(({ why }) => why)).toEqual(Object.keys(PLAY));
});

test.each(TABLE)('the log tells that $why', async ({ why, origin, line }) => {
  const screen = await connectDashboard();
  try {
    void PLAY[why]?.(screen);
    await pass(60_000);
    expect(screen.store.get().isVpnConnected).toBe(true);
    expect(fired('vpn413-tcp-selfcheck').at(-1)).toMatchObject({ origin });
    // The whole table is checked, not just this row, so a line that fits two causes fails here. A
    // row without a line expects an empty list.
    expect(TABLE.filter(isTold).map((row) => row.line)).toEqual(line ? [line] : []);
  } finally {
    await screen.leave();
  }
});
