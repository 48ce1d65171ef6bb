import { useFocusEffect } from 'expo-router';
import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react';

import { createAnnouncementWatch, entryVisible, getController, showNewBadge } from '@/utils/announcements';
import { systemClock } from '@/utils/common/clock';

export interface AnnouncementInputs {
  memberToken?: string | null;
  isNetworkOffline: boolean;
}

/** Whether there is an announcement, kept fresh while the screen is in front. */
export function useAnnouncement({ memberToken = null, isNetworkOffline }: AnnouncementInputs) {
  const controller = getController();
  const { subscribe, getState, getResetCount, open, markSeen, logSkip } = controller;
  const [watch] = useState(() => createAnnouncementWatch(controller, systemClock));
  const state = useSyncExternalStore(subscribe, getState);
  const resetCount = useSyncExternalStore(subscribe, getResetCount);

  // Before the first request, and before anything of the account before is painted.
  useLayoutEffect(() => watch.noteToken(memberToken), [watch, memberToken]);
  useEffect(() => watch.noteOffline(isNetworkOffline), [watch, isNetworkOffline]);
  useFocusEffect(watch.focus);

  return { visible: entryVisible(state), showBadge: showNewBadge(state), resetCount, open, markSeen, logSkip };
}
