import { reconnectManager } from '@/utils/reconnect-manager';

const DIAL_OUTCOME_TAG = 'sprint58-wa-conn-dial-outcome';

/** Passes on each reset and time-out that the engine's dial markers report of a leg. */
export function passOnLegFailure(tag: string, values: Record<string, string>): void {
  if (tag !== DIAL_OUTCOME_TAG || !values.outbound_tag) return;
  const words = `${values.dial_error ?? ''} ${values.close_reason ?? ''}`;
  if (/reset/i.test(words)) reconnectManager.noteNativeLegFailure(values.outbound_tag, 'rst');
  else if (/time\S*out/i.test(words)) reconnectManager.noteNativeLegFailure(values.outbound_tag, 'timeout');
}
