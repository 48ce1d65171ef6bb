import { stopAll } from '@/utils/common/timers';
import { logApp } from '@/utils/logger';
import { checkVersion } from '@/utils/version-check';
import type { DashboardContext } from '../context';
import { BUSY_TOAST } from '../rebuild/busy';
import { samplePoolAfterConnect } from './pool-sample';
import { logAutoRecover, type AutoRecoverRound } from './round';
import { connectTaps } from './taps';

/** A start goes on whatever the answer is: the newest version can only be had through the tunnel. */
async function noteVersion(selectedRegion: number): Promise<void> {
  const versionStatus = await checkVersion();
  logApp('info', 'handleStart: version check result', { versionStatus, selectedRegion });
  if (versionStatus !== 'force_update') return;
  logApp('warn', '[VersionCheck] force_update 但仍允許連線（隧道下載路線）', {
    ref: 'forceupdate-gate-removed-2026-08-06',
    site: 'veltrane/handleStart',
  });
}

/** From a tap on the button to a running tunnel. */
export const connectStory = (context: DashboardContext) => {
  const { store, held, inputs, events, rebuild, actions } = context;
  /** What the member asked for while a dead tunnel was still being taken down, or the app tried by itself. */
  let asked: { lostNodeId: number | null } | null = null;
  /** The last connect was begun by the app, and not by a tap. */
  let isOwnTry = false;

  /** Without a round, the member has asked for it. A lost node takes the place of the smart pick. */
  async function handleStart(round?: AutoRecoverRound, lostNodeId = round?.nodeId ?? null): Promise<void> {
    if (!held.isLive) return;
    const running = rebuild.running();
    // Every other run shows on the home page.
    if (!round && running === 'test') inputs.get().showToast(BUSY_TOAST, 'info');
    if (!round) asked = running === 'close' || (running === 'connect' && isOwnTry) ? { lostNodeId } : null;
    if (running) return logAutoRecover(round, { outcome: 'cancelled', reason: 'busy_on_start' });
    if (!round) actions.recover.standAside();
    const run = rebuild.begin('first_connect');
    isOwnTry = round !== undefined;
    void noteVersion(store.get().selectedRegion);
    try {
      await actions.lane.connect(run, round, lostNodeId);
    } finally {
      run.end();
    }
  }

  const startWhenAsked = () =>
    stopAll(
      // Whatever begins meanwhile is newer than his tap.
      events.on('rebuildBegan', () => void (asked = null)),
      events.on('rebuildEnded', () => {
        if (!asked) return;
        const { lostNodeId } = asked;
        asked = null;
        if (!store.get().isVpnConnected) void handleStart(undefined, lostNodeId);
      }),
    );

  return {
    handleStart,
    ...connectTaps(context),
    start: () => stopAll(startWhenAsked(), samplePoolAfterConnect(context)),
  };
};
