import { useState } from 'react';

import { logApp } from '@/utils/logger';

interface FoundGroups {
  /** The flags below are those of this search only. */
  query: string;
  open: ReadonlyMap<string, boolean>;
}

const nothingFound: FoundGroups = { query: '', open: new Map() };

/**
 * Which countries are unfolded: at most one of them as a rule, all that a search finds until the member folds one.
 * Until the member has chosen one, it is `defaultKey`.
 */
export function useOpenGroups(query: string, defaultKey: string | null) {
  // Undefined is "not chosen yet", null is "none".
  const [chosen, setChosen] = useState<string | null>();
  const [found, setFound] = useState(nothingFound);

  const open = found.query === query ? found.open : nothingFound.open;
  const openKey = chosen === undefined ? defaultKey : chosen;
  const isOpen = (key: string) => (query === '' ? key === openKey : (open.get(key) ?? true));

  function toggle(key: string) {
    const opens = !isOpen(key);
    if (query === '') setChosen(opens ? key : null);
    else setFound({ query, open: new Map(open).set(key, opens) });
    logApp('info', '[VPN631] group_toggle', { key, open: opens });
  }

  return { isOpen, toggle, forgetSearch: () => setFound(nothingFound) };
}
