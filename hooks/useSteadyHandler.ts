import { useCallback, useLayoutEffect, useRef } from 'react';

/** One function for the component's whole life. It runs the newest handler, so memoised children need not redraw. */
export function useSteadyHandler<Args extends unknown[], Result>(handler: (...args: Args) => Result) {
  const newest = useRef(handler);
  useLayoutEffect(() => {
    newest.current = handler;
  });
  return useCallback((...args: Args) => newest.current(...args), []);
}
