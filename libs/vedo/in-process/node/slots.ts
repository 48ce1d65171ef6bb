import { SK6_ANYTLS_TAG, SK6_DIRECT_TAG, SK6_WS_CDN_TAG } from '@/settings/engine';
import { logApp } from '@/utils/logger';
import type { Outbound } from '../outbound';

/** The node's own legs; a slot is empty where it has none, or the profile leaves it out. */
export type Slots = Partial<Record<SlotName, Outbound | undefined>>;
type SlotName = 'direct' | 'wsCdn' | 'anytls';

const SLOTS: readonly SlotName[] = ['direct', 'wsCdn', 'anytls'];
/** The leg that is hardest to block comes back first. */
const RESCUE_ORDER: readonly SlotName[] = ['anytls', 'wsCdn', 'direct'];
/** The direct WebSocket leg goes by the name of the CDN's. */
const LEG_NAMES = { direct: SK6_DIRECT_TAG, wsCdn: SK6_WS_CDN_TAG, anytls: SK6_ANYTLS_TAG };

const filled = (slots: Slots) => SLOTS.filter((slot) => slots[slot]);
const only = (slots: Slots, kept: readonly SlotName[]): Slots =>
  Object.fromEntries(kept.map((slot) => [slot, slots[slot]]));
const firstToRescue = (slots: Slots) => RESCUE_ORDER.filter((slot) => slots[slot]).slice(0, 1);

/** Empties the disabled slots, and never all of them. */
export function demote(slots: Slots, disabledSk6: ReadonlySet<string>): Slots {
  if (disabledSk6.size === 0) return slots;
  const disabled = [...disabledSk6];
  // Without a WebSocket leg, the direct one is the node's only plain way in.
  const stays = (slot: SlotName) => !disabledSk6.has(LEG_NAMES[slot]) || (slot === 'direct' && !slots.wsCdn);
  let names = filled(slots).filter(stays);
  if (names.length === 0) {
    logApp('warn', '[cfg] disableSubOutbounds 試圖清光 SK6 family,復原 1 個 sub-outbound 防無路可走', { disabled });
    names = firstToRescue(slots);
  }
  const kept = { ...Object.fromEntries(SLOTS.map((slot) => [slot, names.includes(slot)])), shadowtls: false };
  logApp('info', '[cfg] sub-outbound demote 套用', { disabled, kept });
  return only(slots, names);
}

/** Takes the last-resort legs out of the pool, but for one where the pool would have nothing else. */
export function setLastResortAside(slots: Slots, lastResortSk6: ReadonlySet<string>, hasProtocolLegs: boolean) {
  let staying = filled(slots).filter((slot) => !lastResortSk6.has(LEG_NAMES[slot]));
  if (staying.length === 0 && !hasProtocolLegs) {
    staying = firstToRescue(slots);
    const message = '[cfg][task233] last-resort 試圖清光所有 fallback,救援 1 個回 urltest pool';
    for (const rescuedSlot of staying) logApp('warn', message, { rescuedSlot });
  }
  const aside = SLOTS.filter((slot) => !staying.includes(slot)).flatMap((slot) => slots[slot] ?? []);
  return { slots: only(slots, staying), aside };
}
