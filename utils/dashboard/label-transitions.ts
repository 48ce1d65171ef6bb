import type { Timer } from '@/utils/clock';
import type { DashboardContext } from './context';
import { shownLabelInputs } from './flows/ui-snapshot';
import { deriveDashboardVisibleLabel } from './visible-label';

const KEPT = 5;
/** A label that lasts less is not worth a snapshot. */
const SETTLE_MS = 200;

/** Keeps the last labels for reports, and reports each one that stays. */
export function followVisibleLabel(context: DashboardContext): () => void {
  const { store, held, clock, inputs, actions } = context;
  let pending: Timer | null = null;
  const labelNow = () => deriveDashboardVisibleLabel(shownLabelInputs(context));

  function cancel(): void {
    if (pending !== null) clock.clearTimer(pending);
  }

  function note(): void {
    const label = labelNow();
    const previous = held.lastVisibleLabel;
    if (label === previous) return;
    cancel();
    held.lastVisibleLabel = label;
    const transition = { label, at_ms_since_mount: clock.now() - held.mountedAtMs, cause: `${previous ?? 'init'}→${label}` };
    held.labelTransitions = [...held.labelTransitions, transition].slice(-KEPT);
    pending = clock.setTimer(() => actions.emitUiStateSnapshot('state_transition', `to_${label}`), SETTLE_MS);
  }

  note();
  const stops = [store.watch(labelNow, note), inputs.watch(labelNow, note)];
  return () => {
    cancel();
    stops.forEach((stop) => stop());
  };
}
