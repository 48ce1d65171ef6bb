/** Failures counted against something, and until when it is shut out for them. */
interface Strikes {
  count: number;
  firstAt: number;
  /** 0 while they are only counted. */
  outUntil: number;
}

/** Whether the entry still tells anything: a running penalty, or a count that began within the window. */
export function stillCounts({ count, firstAt, outUntil }: Strikes, now: number, windowMs: number): boolean {
  return outUntil > now || (outUntil === 0 && count > 0 && now - firstAt < windowMs);
}
