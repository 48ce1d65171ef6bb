export const verdict = (value: number, limit: number) => `(at most ${limit}: ${value <= limit ? 'met' : 'MISSED'})`;

/** A yardstick's time, and ours against it. */
export const against = (ours: number, ms: number) =>
  `${ms.toFixed(1)} ms, so ours takes ${(ours / ms).toFixed(1)} times as long`;
