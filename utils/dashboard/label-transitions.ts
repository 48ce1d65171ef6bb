import type { Timer } from '@/utils/common/clock';
import type { DashboardContext } from './context';
import { shownLabelInputs } from './flows/ui-snapshot';
import { deriveDashboardVisibleLabel } from './visible-label';

const KEPT = 5;
/** A screen that changes again sooner is not worth a snapshot. */
const SETTLE_MS = 200;

/** Keeps the last labels for reports, and reports each one that stays. */
export function followVisibleLabel(context: DashboardContext): () => void {
  const { store, held, clock, inputs, actions } = context;
  let pending: Timer | null = null;
  let seen: string | null = null;
  const inputsNow = () => Object.values(shownLabelInputs(context)).join();

  function cancel(): void {
    if (pending !== null) clock.clearTimer(pending);
  }

  function note(): void {
    // Both stores tell of a change, each in its time.
    if (seen === inputsNow()) return;
    seen = inputsNow();
    cancel();
    const label = deriveDashboardVisibleLabel(shownLabelInputs(context));
    const previous = held.lastVisibleLabel;
    if (label === previous) return;
    held.lastVisibleLabel = label;
    const transition = { label, at_ms_since_mount: clock.now() - held.mountedAtMs, cause: `${previous ?? 'init'}→${label}` };
    held.labelTransitions = [...held.labelTransitions, transition].slice(-KEPT);
    pending = clock.setTimer(() => actions.emitUiStateSnapshot('state_transition', `to_${label}`), SETTLE_MS);
  }

  note();
  const stops = [store.watch(inputsNow, note), inputs.watch(inputsNow, note)];
  return () => {
    cancel();
    stops.forEach((stop) => stop());
  };
}
