import type { MemberRtDetector } from './detector';
import { MEMBER_RT_PROBE_GROUP } from './line-text';

const MAIN_GROUP_MARK = `urltest[${MEMBER_RT_PROBE_GROUP}]`;

/** For the engine's slot of run-time lines. A test of a leg is judged by the count of legs that includes it. */
export function createMemberRtLineHandler(detector: MemberRtDetector, legCountAt: (line: string) => number) {
  return (line: string): void => {
    if (line.includes(MAIN_GROUP_MARK)) detector.setLegs(legCountAt(line));
    detector.onLine(line);
  };
}
