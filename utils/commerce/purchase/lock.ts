import { logApp } from '@/utils/logger';
import type { MemberTag } from './member';

export type LockCause = 'submit' | 'checkout' | 'recover';

/** For each member with work under way: settles when the last in line is done. */
const tails = new Map<MemberTag, Promise<void>>();

/** One member's orders, checkouts and recoveries run one after another, in the order of their calls. */
export function withSubmitLock<T>(tag: MemberTag, cause: LockCause, work: () => Promise<T>): Promise<T> {
  const before = tails.get(tag);
  if (before) logApp('info', '[PURCHASE] submit.lock', { outcome: 'wait', cause });
  const run = (before ?? Promise.resolve()).then(work);
  const tail = run.then(release, release);
  function release(): void {
    if (tails.get(tag) === tail) tails.delete(tag);
  }
  tails.set(tag, tail);
  return run;
}
