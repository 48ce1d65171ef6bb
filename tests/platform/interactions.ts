/** Nothing animates in a test, so the work runs in the next turn. */
export function afterInteractions(work: () => void): () => void {
  const timer = setTimeout(work, 0);
  return () => clearTimeout(timer);
}
