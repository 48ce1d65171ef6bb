// eslint-disable-next-line no-restricted-imports -- This is the door.
import { useLocalSearchParams } from 'expo-router';

import { asText } from '@/utils/common/check';

/** A parameter of this screen's route. Any link may have set it: one that is empty or given twice counts as absent. */
export function useRouteText(name: string): string | null {
  return asText(useLocalSearchParams()[name]);
}
