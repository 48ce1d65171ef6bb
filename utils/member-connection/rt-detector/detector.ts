/*
 * Wires the parts of one detector together and turns the owner's calls into steps on them. An
 * engine line goes to the line counter, which can lead through the triggers to a planned fetch;
 * the slot later asks the owner for it, and the answer returns through `onFetchResult`. Events
 * move the shared connection to a new generation where older plans must not run. After `dispose`,
 * lines, events and answers are ignored.
 */
import { createAnchor } from './anchor';
import { createClueBackoff, createFailureStreak } from './backoff';
import { takeNode } from './connection';
import { createContext } from './context';
import { createCycles } from './cycles';
import { createDialMap } from './dial-map';
import { createFetchSlot } from './fetch-slot';
import { createLineCounter } from './lines';
import { createRed } from './red';
import { createResultHandler } from './results';
import { createTriggers } from './triggers';
import type {
  MemberRtClearReason,
  MemberRtDetectorOptions,
  MemberRtEvent,
  MemberRtEventData,
  MemberRtFetchResult,
  MemberRtNet,
  MemberRtNode,
} from './types';
import { createWindows } from './windows';

export function createMemberRtDetector(options: MemberRtDetectorOptions) {
  const context = createContext(options);
  const { clock, connection } = context;
  const anchor = createAnchor(clock);
  const dialMap = createDialMap(options);
  const windows = createWindows();
  const cycles = createCycles(context);
  const streak = createFailureStreak(context);
  const clueBackoff = createClueBackoff(context);
  const red = createRed(context);
  const slot = createFetchSlot(context, streak);
  const triggers = createTriggers(context, { windows, cycles, clueBackoff, red, slot });
  const countLine = createLineCounter(context, { anchor, dialMap, windows, cycles, slot, triggers }, options.actCauses);
  // `engineRebuilt` is a hoisted declaration, so it can be handed over here; the anchor and the
  // windows it works on exist already.
  const handleResult = createResultHandler(context, { cycles, streak, clueBackoff, red, slot, engineRebuilt });
  let isDisposed = false;

  function engineRebuilt(): void {
    anchor.awaitNew();
    windows.clearWindows();
  }

  /** The ticket that was denied is no longer in use. */
  function endTrouble(reason: MemberRtClearReason): void {
    // With the slot empty, `takeAnswer` returns null for the late answer, so it can neither count
    // a cycle nor start a streak.
    slot.dropFetchInFlight();
    red.clear(reason);
    streak.end();
    clueBackoff.reset();
    context.setAwaitingFirst(false);
  }

  /** A fetch that is only planned stays; the new generation keeps it from running. */
  function startOver(reason: MemberRtClearReason): void {
    endTrouble(reason);
    // This also forgets the pending ticket, so a late `apply-failed` cannot put the former node
    // and legs back over those of the new tunnel.
    cycles.reset();
    triggers.reset();
    connection.generation += 1;
  }

  const events: Record<MemberRtEvent, (data: MemberRtEventData) => void> = {
    connected(data) {
      startOver('user-reconnect');
      connection.state = 'connected';
      takeNode(connection, data);
      anchor.forgetLastUptime();
      dialMap.clear();
      engineRebuilt();
    },
    'user-stop'() {
      // Cycles and red are left as they are. A planned fetch keeps its timer and is turned away as
      // `teardown` when that rings.
      slot.dropFetchInFlight();
      connection.state = 'teardown';
      connection.generation += 1;
      context.setAwaitingFirst(false);
    },
    disconnected() {
      // Has to follow `startOver`, because `dropOldPlan` spares a plan of the current generation.
      startOver('disconnect');
      // Its timer may be half an hour away, and would keep the phone's process busy for nothing.
      slot.dropOldPlan(0, 'not-connected');
      connection.state = 'disconnected';
      anchor.forget();
      windows.clearWindows();
    },
    'node-switch'(data) {
      startOver('node-switch');
      takeNode(connection, data);
      engineRebuilt();
    },
    'mode-switch': engineRebuilt,
    'apply-failed': ({ id, why }) => cycles.takeTicketBack(id, why),
  };

  function runOverdueTimers(): void {
    const overdue = [slot, red].filter((part) => part.due() <= clock.now());
    overdue.sort((one, other) => one.due() - other.due()).forEach((part) => part.catchUp());
  }

  return {
    onLine(line: string | null | undefined): void {
      if (isDisposed) return;
      countLine(line);
      // Counting comes first, so that a denial in this very line is known before a plan more than
      // ten minutes late is judged stale.
      slot.fireIfDue();
    },

    /** While no line has given the engine's uptime, any line will do. */
    wantsAnyLine: (): boolean => anchor.isAwaited() && !isDisposed && connection.state !== 'disconnected',

    setLegs: (legs: number): void => takeNode(connection, { legs }),

    setNet(net: MemberRtNet): void {
      connection.net = net;
    },

    onEvent(name: MemberRtEvent, data: MemberRtEventData = {}): void {
      if (!isDisposed) events[name](data);
    },

    onFetchResult(result: MemberRtFetchResult): void {
      if (!isDisposed) handleResult(result);
    },

    /** The owner has rebuilt the tunnel for a reason of its own. */
    ticketRenewedElsewhere({ newTicket = true, ...node }: MemberRtNode & { newTicket?: boolean } = {}): void {
      if (isDisposed) return;
      takeNode(connection, node);
      // Cycles and generation stay as they are: the new ticket does not wipe the count, and a
      // fetch that is only planned may still run.
      if (newTicket) endTrouble('renewed');
      engineRebuilt();
    },

    /** To be called whenever `isBusy` may have turned false. */
    busyChanged(): void {
      if (!isDisposed) slot.busyChanged();
    },

    setForeground(isForeground: boolean): void {
      if (isDisposed) return;
      // The connection starts in the foreground, so a first call with true is no return and
      // catches up with nothing.
      const hasReturned = isForeground && connection.fg === 0;
      connection.fg = isForeground ? 1 : 0;
      if (hasReturned && options.platform === 'mobile') runOverdueTimers();
    },

    /** For good. */
    dispose(): void {
      isDisposed = true;
      slot.dispose();
      red.dispose();
    },

    // The grace is reported as 0 unless the tunnel is connected and the detector still in use.
    snapshot() {
      const { state, node, legs, net, fg } = connection;
      return {
        state,
        slot: slot.state(),
        seq: triggers.seq(),
        cycles: cycles.count(),
        same: cycles.sameCount(),
        busyTries: streak.tries(),
        red: red.kind(),
        anchor: anchor.uptime(),
        node,
        legs,
        fetchId: slot.fetchId(),
        awaitingFirst: context.isAwaitingFirst(),
        graceLeftMs: state === 'connected' && !isDisposed ? anchor.graceLeftMs() : 0,
        net,
        fg,
      };
    },
  };
}

export type MemberRtDetector = ReturnType<typeof createMemberRtDetector>;
