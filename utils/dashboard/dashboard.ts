import { currentAppState } from '@/platform/app-state';
import { BRAND_FEATURES } from '@/utils/brand';
import { systemClock, type Clock } from '@/utils/common/clock';
import { stopAll, type Stop } from '@/utils/common/timers';
import { createStore } from '@/utils/screen';
import type { DashboardActions } from './actions';
import { closeStory } from './close';
import { connectStory } from './connect';
import type { DashboardContext } from './context';
import { denialStory } from './denial';
import { diagnoseStory } from './diagnose';
import { createEvents } from './events';
import { followStory } from './follow';
import { healStory } from './heal';
import { createHeld } from './held';
import { helpStory } from './help';
import { NO_INPUTS } from './inputs';
import { memberLane } from './lane';
import { legacyStory } from './legacy';
import { allowanceStory } from './legacy/allowance';
import { legacyLane } from './legacy/lane';
import { noticesStory } from './legacy/notices';
import { rowsStory } from './legacy/rows';
import { createLossNotice } from './loss';
import { nodesStory } from './nodes';
import { planStory } from './plan';
import { createRebuild } from './rebuild/rebuild';
import { recoverStory } from './recover';
import { countMount, countUnmount } from './screens';
import { initialState } from './state';
import { switchStory } from './switch';
import { ticketStory } from './ticket';
import { viewStory } from './view';

/** What only a screen can do or knows, as it stands while there is none. */
const { warmResume, publicIp, router } = NO_INPUTS;
const WITHOUT_SCREEN = { warmResume, publicIp, router };

/** The screen's hooks write their newest results into `inputs`. */
export interface Dashboard extends DashboardContext {
  /** A screen draws the dashboard until the returned function is called. The first one begins its work. */
  show(): Stop;
  /** The sign-in has ended, and so does all work. */
  end(): void;
}

interface DashboardOptions {
  clock?: Clock;
}

const createOthers = (context: DashboardContext) => ({
  legacy: legacyStory(context),
  notices: noticesStory(context),
  rows: rowsStory(context),
});

/** The controller of one sign-in's connection, without any React. It outlives its screens, as the tunnel does. */
export function createDashboard({ clock = systemClock }: DashboardOptions = {}): Dashboard {
  const isMemberLane = BRAND_FEATURES.memberAuthEnabled;
  const ground = { store: createStore(initialState()), held: createHeld(clock), events: createEvents(), clock };
  // The stories only keep the context while they are made; when they act, its actions are complete.
  const context: DashboardContext = {
    ...ground,
    inputs: createStore(NO_INPUTS),
    rebuild: createRebuild(ground),
    actions: {} as DashboardActions,
  };
  // The other brands' stories are made when they are first asked for, so a member's start does not load them.
  let others: ReturnType<typeof createOthers> | undefined;
  const stories = {
    close: closeStory(context),
    connect: connectStory(context),
    denial: denialStory(context),
    diagnose: diagnoseStory(context),
    follow: followStory(context),
    help: helpStory(context),
    lane: isMemberLane ? memberLane(context) : legacyLane(context),
    nodes: nodesStory(context),
    plan: planStory(context),
    recover: recoverStory(context),
    switch: switchStory(context),
    ticket: ticketStory(context),
    view: viewStory(context),
    get legacy() {
      return (others ??= createOthers(context)).legacy;
    },
    get notices() {
      return (others ??= createOthers(context)).notices;
    },
    get rows() {
      return (others ??= createOthers(context)).rows;
    },
  };
  Object.defineProperties(context.actions, Object.getOwnPropertyDescriptors(stories satisfies DashboardActions));

  // Stories hear news and changes of the state in this order, which counts in these places:
  // - `view` notes a failure's label before `close` takes the dead tunnel down and the failure with it.
  // - `denial` compares a new ticket with the old one before `ticket` schedules the renewal and forgets that one.
  const { close, connect, denial, diagnose, follow, nodes, plan, recover, ticket, view } = stories;
  const lane = isMemberLane
    ? [denial, ticket, recover, healStory(context)]
    : [stories.rows, allowanceStory(context), stories.notices, stories.legacy];
  const started = [view, follow, stories.lane, nodes, plan, stories.switch, connect, ...lane, diagnose, stories.help, close];
  let stopWork: Stop | null = null;
  let hasEnded = false;
  let screens = 0;
  const loss = createLossNotice(ground);

  function begin(): Stop {
    context.held.isLive = true;
    return stopAll(...started.map((story) => story.start()));
  }

  function show(): Stop {
    const { held, events, inputs } = context;
    screens += 1;
    held.hasScreen = true;
    held.mountSeq = countMount();
    held.mountedAtMs = clock.now();
    held.appStateNow = currentAppState();
    // A screen may be drawn for a moment longer than the sign-in lasts.
    if (!hasEnded) stopWork ??= begin();
    events.announce('shown');
    return () => {
      countUnmount();
      screens -= 1;
      // A redirect may have put a second one over the first.
      if (screens > 0) return;
      held.hasScreen = false;
      events.announce('hidden');
      inputs.set({
        ...WITHOUT_SCREEN,
        showToast(text, type) {
          if (type === 'error') loss.keep(text);
        },
      });
    };
  }

  function end(): void {
    hasEnded = true;
    context.held.isLive = false;
    // Whatever still runs finds itself stopped.
    context.held.sessionGeneration += 1;
    stopWork?.();
    stopWork = null;
  }

  return { ...context, show, end };
}
