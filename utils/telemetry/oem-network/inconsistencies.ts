/*
 * Checks a network reading against itself and against the type and generation of the one before,
 * and names each contradiction found. The rules are independent, so one reading can yield several
 * kinds, in the order of the table. Nothing is stored here: the caller keeps the earlier values
 * and passes them in.
 */
import type { NetworkReading } from '@/utils/network-state';

export type Inconsistency =
  | 'isconnected-null'
  | 'type-wifi-but-wifi-disabled'
  | 'type-unknown-but-connected'
  | 'cellular-gen-missing'
  | 'cellular-gen-flap'
  | 'type-flap-burst';

export const typeOf = (reading: NetworkReading): string => reading.type.toLowerCase();

export const generationOf = ({ details }: NetworkReading): string | null =>
  details?.cellularGeneration?.toLowerCase() ?? null;

/** Whether both are known, and differ. */
export const hasChanged = (before: string | null, now: string | null): boolean => !!before && !!now && before !== now;

/** Where a reading contradicts itself or the one before. */
export function detectInconsistencies(
  reading: NetworkReading,
  lastType: string | null,
  lastGen: string | null,
): Inconsistency[] {
  const { isConnected, details } = reading;
  const type = typeOf(reading);
  const generation = generationOf(reading);
  // A step from wifi to cellular gives 'type-flap-burst', and 'cellular-gen-missing' before it if
  // no generation is told; with `lastType` null the former cannot hold.
  const rules: [Inconsistency, boolean][] = [
    ['isconnected-null', isConnected === null && (type === 'wifi' || type === 'cellular')],
    ['type-wifi-but-wifi-disabled', type === 'wifi' && details?.isWifiEnabled === false],
    ['type-unknown-but-connected', isConnected === true && (type === 'unknown' || type === '')],
    ['cellular-gen-missing', type === 'cellular' && !generation],
    ['cellular-gen-flap', type === 'cellular' && hasChanged(lastGen, generation)],
    ['type-flap-burst', hasChanged(lastType, type)],
  ];
  return rules.flatMap(([kind, holds]) => (holds ? [kind] : []));
}
