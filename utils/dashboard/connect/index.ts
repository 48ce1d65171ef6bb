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
  /** The member asked for a tunnel while a dead one was still being taken down, or the app tried by itself. */
  let isAsked = false;
  /** The last connect was begun by the app, and not by a tap. */
  let isOwnTry = false;

  /** Without a round, the member has asked for it. */
  async function handleStart(round?: AutoRecoverRound): Promise<void> {
    if (!held.isLive) return;
    const running = rebuild.running();
    // Every other run shows on the home page.
    if (!round && running === 'test') inputs.get().showToast(BUSY_TOAST, 'info');
    if (!round) isAsked = running === 'close' || (running === 'connect' && isOwnTry);
    if (running) return logAutoRecover(round, { outcome: 'cancelled', reason: 'busy_on_start' });
    if (!round) actions.recover.standAside();
    const run = rebuild.begin('first_connect');
    isOwnTry = round !== undefined;
    void noteVersion(store.get().selectedRegion);
    try {
      await actions.lane.connect(run, round);
    } finally {
      run.end();
    }
  }

  const startWhenAsked = () =>
    stopAll(
      // Whatever begins meanwhile is newer than his tap.
      events.on('rebuildBegan', () => void (isAsked = false)),
      events.on('rebuildEnded', () => {
        if (!isAsked) return;
        isAsked = false;
        if (!store.get().isVpnConnected) void handleStart();
      }),
    );

  return {
    handleStart,
    ...connectTaps(context),
    start: () => stopAll(startWhenAsked(), samplePoolAfterConnect(context)),
  };
};
