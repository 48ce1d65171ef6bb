import { LATE, within } from '@/utils/common/deadline';

/** A little more than the 60 s that callers give the step, so that their own time-out comes first. */
const DEADLINE_MS = 61_000;

/** A native call that never answers must not hold the member's button for ever. */
export async function nativeAnswer(call: Promise<unknown> | undefined, step: string): Promise<unknown> {
  const answer = await within(Promise.resolve(call), DEADLINE_MS, LATE);
  if (answer !== LATE) return answer;
  const nativeReason = { errorReason: 'vpn_service_start_timeout' };
  throw Object.assign(new Error(`${step} exceeded ${DEADLINE_MS}ms`), { nativeReason });
}
