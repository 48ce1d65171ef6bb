import { useRef } from 'react';

import { openUrl } from '@/platform/open-url';
import { officialSiteUrl } from '@/utils/website/official-site';

const CANNOT_OPEN = '无法打开官网，请稍后再试';

/** Opens the official site; says so when it cannot. Further calls are dropped while the address is looked up. */
export function useOfficialSite(say: (text: string) => void): () => Promise<void> {
  const busy = useRef(false);
  return async () => {
    if (busy.current) return;
    busy.current = true;
    try {
      const url = await officialSiteUrl();
      if (url === null) say('官网链接待提供');
      else openUrl(url).catch(() => say(CANNOT_OPEN));
    } catch {
      say(CANNOT_OPEN);
    }
    busy.current = false;
  };
}
