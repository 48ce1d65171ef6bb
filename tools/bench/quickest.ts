const MEASURE_MS = 6_000;

/** In ms; only some engines tell fractions. */
const now = () => (typeof performance === 'undefined' ? Date.now() : performance.now());

/**
 * The quickest run of each work, in ms. They take turns, so that whatever else the machine
 * does meets them all, and it can only add time.
 */
export async function quickest<Name extends string>(works: Record<Name, () => unknown>): Promise<Record<Name, number>> {
  const names = Object.keys(works) as Name[];
  const times = Object.fromEntries(names.map((name) => [name, Infinity])) as Record<Name, number>;
  const end = Date.now() + MEASURE_MS;
  while (Date.now() < end) {
    for (const name of names) {
      const start = now();
      await works[name]();
      times[name] = Math.min(times[name], now() - start);
    }
  }
  return times;
}
