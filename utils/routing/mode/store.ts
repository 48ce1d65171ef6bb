import { keyValue } from '@/platform/key-value';
import { fireMarker } from '@/utils/fire-marker';
import { parseRoutingMode, ROUTING_MODE_DEFAULT, type RoutingMode } from './rules';

export const PREFERRED_ROUTING_MODE_KEY = 'veltrane.connectionMode.preferred.v1';

/** What changed the mode in force. */
export type RoutingModeSource =
  'first_connect' | 'reconnect' | 'mode_switch' | 'node_switch' | 'renewal' | 'disconnect';

export interface ConnectionModeSnapshot {
  /** The member's setting. */
  preferred: RoutingMode;
  /** The mode of the connection in force; null without one. */
  effective: RoutingMode | null;
  /** The connect or switch that brought the mode in force. */
  attemptId: string | null;
}

export function createRoutingModeStore() {
  let preferred = ROUTING_MODE_DEFAULT;
  let setSinceStart = false;
  let hydration: Promise<void> | null = null;
  let effective: RoutingMode | null = null;
  let attemptId: string | null = null;

  async function hydrate(): Promise<void> {
    try {
      const stored = await keyValue.get(PREFERRED_ROUTING_MODE_KEY);
      // A choice made while the store was being read is the newer one.
      if (stored !== null && !setSinceStart) preferred = parseRoutingMode(stored);
    } catch {
      // Without a stored choice the default holds.
    }
  }

  return {
    getPreferredRoutingModeSync: (): RoutingMode => preferred,

    /** Reads the stored setting once, and then answers with the one in memory. */
    async hydratePreferredRoutingMode(): Promise<RoutingMode> {
      await (hydration ??= hydrate());
      return preferred;
    },

    setPreferredRoutingMode(mode: RoutingMode): void {
      preferred = mode;
      setSinceStart = true;
      // The choice holds for this run even when it cannot be stored.
      keyValue.set(PREFERRED_ROUTING_MODE_KEY, mode).catch(() => undefined);
    },

    /** Without an attempt id the earlier one stays. */
    markEffectiveRoutingMode(mode: RoutingMode | null, source: RoutingModeSource, attempt?: string | null): void {
      if (mode === null && effective === null) return;
      effective = mode;
      if (attempt !== undefined) attemptId = attempt;
      fireMarker('vpn93-mode-effective', { mode: mode ?? 'none', source, attempt: attemptId ?? 'none' });
    },

    getConnectionModeSnapshot: (): ConnectionModeSnapshot => ({ preferred, effective, attemptId }),
  };
}

export const {
  getPreferredRoutingModeSync,
  hydratePreferredRoutingMode,
  setPreferredRoutingMode,
  markEffectiveRoutingMode,
  getConnectionModeSnapshot,
} = createRoutingModeStore();

/** Marker fields that tell whether the mode changed during a measurement. */
export function probeModeFields(before: ConnectionModeSnapshot, after: ConnectionModeSnapshot) {
  const changed =
    before.preferred !== after.preferred ||
    before.effective !== after.effective ||
    before.attemptId !== after.attemptId;
  return {
    mode_pref: before.preferred,
    mode_eff: before.effective ?? 'none',
    mode_changed: changed ? 1 : 0,
    attempt: before.attemptId ?? 'none',
  };
}
