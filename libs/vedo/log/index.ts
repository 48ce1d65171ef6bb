import { createAppLogWriter } from './app-log';
import { createAuthorizationWatch } from './authorization';
import type { ReportDeniedNode } from './denial-window';
import { createDirectDialWatch, type DirectDialWatch } from './direct-dial';
import { createEgressDialWatch } from './egress-dial';
import { createEgressPoolWatch } from './egress-pool';
import type { EngineLine, FireMarker, LineObserver } from './engine-line';
import { createGoogleDialWatch } from './google-dial';
import { createLogIntake } from './intake';
import { readMarkerLine } from './marker-line';
import { createPool } from './pool';
import { createRunTimeLines } from './run-time-lines';
import { createSelection } from './selection';
import { createStaleTicketWatch, type TicketRecovery } from './stale-ticket';
import { readUrltestResult } from './urltest-result';

const EGRESS_POOL_EMPTY_TAG = 'sprint28-w5-ge-pool-empty-fastfail';

interface Receivers {
  writeAppLog(message: string): void;
  receiveMarker(tag: string, values: Record<string, string>): void;
  fireMarker: FireMarker;
  reportDeniedNode: ReportDeniedNode;
  /** No leg with an egress of its own answers any longer. */
  egressDied(): void;
  /** The session's own way to a new ticket, when it has one. */
  ticketRecovery?(): TicketRecovery | null;
}

/** Everything that the session learns from the engine's log. */
export function createLogWatch(receivers: Receivers) {
  const pool = createPool();
  const selection = createSelection(pool.noteAvailable);
  const egressPool = createEgressPoolWatch(receivers.egressDied);
  const egressDial = createEgressDialWatch();
  const authorization = createAuthorizationWatch(receivers.reportDeniedNode);
  const staleTicket = createStaleTicketWatch(receivers.ticketRecovery);
  const runTimeLines = createRunTimeLines();
  const appLog = createAppLogWriter(receivers.writeAppLog);
  let directDial: DirectDialWatch | null = null;
  const googleDial = createGoogleDialWatch(receivers.fireMarker, (text) => directDial?.hostOf(text) ?? null);

  /** The URL tests tell of a result or of a choice, never of both in one line. */
  function observeUrltest(line: EngineLine): void {
    const result = readUrltestResult(line.text);
    if (!result) return selection.observe(line);
    pool.noteResult(result);
    egressPool.noteResult(result);
  }

  function receiveMarker(line: string): void {
    const { tag, values } = readMarkerLine(line);
    receivers.receiveMarker(tag, values);
    if (tag === EGRESS_POOL_EMPTY_TAG) egressPool.tellDead();
  }

  const observers: readonly LineObserver[] = [
    observeUrltest,
    authorization.observe,
    staleTicket.observe,
    egressDial.observe,
    (line) => directDial?.observe(line),
    googleDial.observe,
  ];
  const wantsRoutine = (message: string) => directDial?.wants(message) ?? false;

  return {
    pool,
    selection,
    egressDial,
    authorization,
    staleTicket,
    runTimeLines,
    receive: createLogIntake({ observers, runTimeLines, appLog, receiveMarker, wantsRoutine }),

    /** It reads a line of nearly every connection, so it runs only when asked for. */
    watchDirectDials(): void {
      directDial ??= createDirectDialWatch(receivers.fireMarker);
    },

    beginOpen(): void {
      pool.beginOpen();
      egressPool.forget();
    },

    /** The tunnel is down. The denials go first, since their report names the node in use. */
    forget(): void {
      authorization.forget();
      appLog.flush();
      [selection, pool, egressPool, egressDial, directDial, googleDial].forEach((part) => part?.forget());
    },
  };
}
