/**
 * One media query serves both functions: its present value is read on request, and listeners hear
 * later changes only.
 */
const query = window.matchMedia('(prefers-reduced-motion: reduce)');

export async function isReduceMotionEnabled(): Promise<boolean> {
  return query.matches;
}

export function onReduceMotionChange(listener: (enabled: boolean) => void): () => void {
  const tell = ({ matches }: MediaQueryListEvent) => listener(matches);
  query.addEventListener('change', tell);
  return () => query.removeEventListener('change', tell);
}
