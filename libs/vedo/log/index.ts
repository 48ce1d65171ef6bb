import { createAppLogWriter } from './app-log';
import { createAuthorizationWatch } from './authorization';
import type { ReportDeniedNode } from './denial-window';
import { createEgressDialWatch } from './egress-dial';
import { createEgressPoolWatch } from './egress-pool';
import type { EngineLine, LineObserver } from './engine-line';
import { createLogIntake } from './intake';
import { readMarkerLine } from './marker-line';
import { createPool } from './pool';
import { createRunTimeLines } from './run-time-lines';
import { createSelection } from './selection';
import { createStaleTicketWatch } from './stale-ticket';
import { readUrltestResult } from './urltest-result';

const EGRESS_POOL_EMPTY_TAG = 'sprint28-w5-ge-pool-empty-fastfail';

interface Receivers {
  writeAppLog(message: string): void;
  receiveMarker(tag: string, values: Record<string, string>): void;
  reportDeniedNode: ReportDeniedNode;
  /** No leg with an egress of its own answers any longer. */
  egressDied(): void;
}

/** Everything that the session learns from the engine's log. */
export function createLogWatch(receivers: Receivers) {
  const pool = createPool();
  const selection = createSelection(pool.noteAvailable);
  const egressPool = createEgressPoolWatch(receivers.egressDied);
  const egressDial = createEgressDialWatch();
  const authorization = createAuthorizationWatch(receivers.reportDeniedNode);
  const staleTicket = createStaleTicketWatch();
  const runTimeLines = createRunTimeLines();
  const appLog = createAppLogWriter(receivers.writeAppLog);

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
  ];

  return {
    pool,
    selection,
    egressDial,
    authorization,
    staleTicket,
    runTimeLines,
    receive: createLogIntake({ observers, runTimeLines, appLog, receiveMarker }),

    beginOpen(): void {
      pool.beginOpen();
      egressPool.forget();
    },

    /** The tunnel is down. The denials go first, since their report names the node in use. */
    forget(): void {
      authorization.forget();
      appLog.flush();
      [selection, pool, egressPool, egressDial].forEach((part) => part.forget());
    },
  };
}
