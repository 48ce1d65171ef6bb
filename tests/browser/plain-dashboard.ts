import assert from 'node:assert/strict';
import type { TestContext } from 'node:test';
import type { BrowserEngineControl } from '@/platform/native-modules.web';
import { ROUTES } from '@/tools/service/plain';
import { MERGED_VLESS_ID } from '@/utils/nodes/rows/rows';
import { openPlainApp } from './plain';
import { engineState, steerTime, until } from './tunnel';

declare const veltraneEngine: BrowserEngineControl;

/** The backend counts a user of the merged entry on its first row. */
const FIRST_VLESS_ROW = 211;

/** The dashboard of the brand without members, its controls, and what must hold on it. The app must not crash. */
export async function openPlainDashboard(t: TestContext, circumstances?: Parameters<typeof openPlainApp>[1]) {
  const app = await openPlainApp(t, { ...circumstances, ownClock: true });
  const { page, service, plain } = app;
  const time = steerTime(page, service);
  const crashes: Error[] = [];
  page.on('pageerror', (error) => void crashes.push(error));
  t.after(() => assert.deepEqual(crashes, []));

  const part = (name: string) => page.getByTestId(`dashboard.${name}`);
  const row = (id: number) => part(`region.${id}`);
  const status = (label: string) => part('status').and(page.getByLabel(label, { exact: true }));
  const markedRows = page.getByTestId(/\.connectedTag$/);

  /** The rows on which the backend counts this phone, which is the one that asks for tickets. */
  function presentOn(): number[] {
    const asked = JSON.stringify(service.requests(ROUTES.ticket).map(({ body }) => body));
    return plain.presence.all().flatMap(({ deviceId, nodeId }) => (asked.includes(deviceId) ? [nodeId] : []));
  }

  return {
    ...app,
    time,
    part,
    row,
    presentOn,
    toast: (text: string) => page.getByTestId('toast.message').filter({ hasText: text }),

    /** Taps on the row, if one is given, and then on the button. */
    async connect(id?: number): Promise<void> {
      if (id !== undefined) {
        await row(id).click();
        await row(id).and(page.getByRole('radio', { checked: true })).waitFor();
      }
      await part('connect').click();
    },

    /** Screen, engine and backend agree on a tunnel to this row or to the merged entry. */
    async expectUpOn(id: number): Promise<void> {
      await part(`region.${id}.connectedTag`).waitFor();
      await time.passUntil(status('Connected'), 20_000);
      const way = await page.evaluate(() => veltraneEngine.way());
      const node = plain.nodes.at(way?.nodeAddress ?? '');
      assert.ok(way?.carries && node, `the tunnel leads to ${JSON.stringify(way)}`);
      assert.equal(node.nodeType === 'vless' ? MERGED_VLESS_ID : node.id, id);
      await time.passUntil(part('ipText').getByText(node.exitIp, { exact: true }), 20_000);
      assert.deepEqual([presentOn(), await markedRows.count()], [[id === MERGED_VLESS_ID ? FIRST_VLESS_ROW : id], 1]);
    },

    /** They agree that there is none, and the user may connect. */
    async expectDown(): Promise<void> {
      await status('Disconnected').waitFor();
      await part('connect').and(page.getByRole('button', { disabled: false })).waitFor();
      // The app does not wait for its report.
      await until(() => presentOn().length === 0);
      assert.deepEqual([(await engineState(page)).status, await markedRows.count()], ['disconnected', 0]);
    },
  };
}
