/** The value that most candidates agree on; of several, the one that was named first. */
export function mostVoted<T>(candidates: readonly T[]): { value: T; votes: number } | null {
  const groups = new Map<string, { value: T; votes: number }>();
  for (const value of candidates) {
    const key = JSON.stringify(value);
    const group = groups.get(key) ?? { value, votes: 0 };
    group.votes += 1;
    groups.set(key, group);
  }
  return [...groups.values()].reduce<{ value: T; votes: number } | null>(
    (best, group) => (best && best.votes >= group.votes ? best : group),
    null,
  );
}
