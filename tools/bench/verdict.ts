export const verdict = (value: number, limit: number) => `(at most ${limit}: ${value <= limit ? 'met' : 'MISSED'})`;
