import { useFocusEffect, useRouter } from 'expo-router';
import { useCallback, useEffect, useState, useSyncExternalStore } from 'react';

import { systemClock } from '@/utils/common/clock';
import type { ScreenFlow, ScreenGround } from '@/utils/screen';

/** Makes a screen's logic once, runs it while the screen is mounted, and draws again when its state changes. */
export function useScreenFlow<Flow extends ScreenFlow<object>>(create: (ground: ScreenGround) => Flow) {
  const router = useRouter();
  const [flow] = useState(() => create({ clock: systemClock, router }));
  const state = useSyncExternalStore(flow.store.subscribe, flow.store.get) as ReturnType<Flow['store']['get']>;
  useEffect(() => flow.start(), [flow]);
  useFocusEffect(useCallback(() => flow.focus?.(), [flow]));
  return [state, flow] as const;
}
