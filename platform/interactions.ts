/** Runs the work once running animations and touches have had their frame. Returns the cancel. */
export function afterInteractions(work: () => void): () => void {
  const handle = requestIdleCallback(work, { timeout: 500 });
  return () => cancelIdleCallback(handle);
}
