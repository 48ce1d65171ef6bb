/**
 * Reads the engine's log for signs that a node no longer honours the member's ticket, and tells its
 * owner when to fetch a new one, when to show the line as unavailable, and when to give up.
 *
 * A line's way: `line-text` reads it, `lines` counts it in `windows`, `triggers` lets a hit through to
 * `fetch-slot`, and `results` acts on the owner's answer. `detector` joins them.
 */
export { MEMBER_RT_ANDROID_CHOICES } from './choices';
export { createMemberRtDetector, type MemberRtDetector } from './detector';
export { createMemberRtLineHandler } from './line-handler';
export { classifyMemberRtLine, memberRtPlain, type MemberRtLineClass } from './line-text';
export { MEMBER_RT_ACT_CAUSES_DEFAULT } from './lines';
export { formatMemberRtMarker, formatMemberRtSeconds } from './markers';
export type * from './types';
