import { createTimerSlot, stopAll, type Stop } from '@/utils/common/timers';
import type { DashboardContext } from '../context';
import { shownLabelInputs, type LabelTransition } from './ui-snapshot';
import { deriveDashboardVisibleLabel } from './visible-label';

const KEPT = 5;
/** A screen that changes again sooner is not worth a snapshot. */
const SETTLE_MS = 200;

/** Keeps the last labels for reports, and reports each one that stays. */
export function createLabelTrail(context: DashboardContext) {
  const { store, held, clock, inputs, actions, events } = context;
  const pending = createTimerSlot(clock);
  let transitions: readonly LabelTransition[] = [];
  let seen: string | null = null;
  const inputsNow = () => Object.values(shownLabelInputs(context)).join();

  function note(): void {
    // Both stores tell of a change, each in its time.
    if (seen === inputsNow()) return;
    seen = inputsNow();
    pending.clear();
    const label = deriveDashboardVisibleLabel(shownLabelInputs(context));
    const previous = transitions.at(-1)?.label;
    if (label === previous) return;
    const cause = `${previous ?? 'init'}→${label}`;
    transitions = [...transitions, { label, at_ms_since_mount: clock.now() - held.mountedAtMs, cause }].slice(-KEPT);
    pending.set(SETTLE_MS, () => actions.view.emitUiStateSnapshot('state_transition', `to_${label}`));
  }

  /** Its times count from the opening of the newest screen. */
  function beginAnew(): void {
    transitions = [];
    seen = null;
    note();
  }

  return {
    labelTransitions: () => transitions,
    start: (): Stop =>
      stopAll(events.on('shown', beginAnew), store.watch(inputsNow, note), inputs.watch(inputsNow, note), pending.clear),
  };
}
