import type { Anchor } from './anchor';
import type { Context, Hindrance } from './context';
import type { Cycles } from './cycles';
import type { DialMap } from './dial-map';
import type { FetchSlot } from './fetch-slot';
import { classifyPlainText, memberRtPlain } from './line-text';
import { formatMemberRtSeconds } from './markers';
import { ROUTINE_LINE } from './routine-line';
import type { Triggers } from './triggers';
import type { MemberRtCause, MemberRtFields } from './types';
import type { Windows } from './windows';

export const MEMBER_RT_ACT_CAUSES_DEFAULT: readonly MemberRtCause[] = ['a'];

interface Line {
  cause: MemberRtCause;
  uptime: number;
  key: string;
  /** A failed test of a leg that names the denial. */
  denied: boolean;
  lat: number;
}

interface Parts {
  anchor: Anchor;
  dialMap: DialMap;
  windows: Windows;
  cycles: Cycles;
  slot: FetchSlot;
  triggers: Triggers;
}

/** Counts each line of the engine, and hands hits and clues to the triggers. */
export function createLineCounter(context: Context, parts: Parts, actCauses = MEMBER_RT_ACT_CAUSES_DEFAULT) {
  const { clock, connection, markers } = context;
  const { anchor, dialMap, windows, cycles, slot, triggers } = parts;
  /** Hits since the last marker that told of them. */
  const shadowPending: Record<MemberRtCause, number> = { a: 0, b: 0, 'b-unknown': 0, c: 0 };

  const addressOf = ({ cause, key }: Line) => (cause === 'a' ? dialMap.addressOf(key) : {});

  function countFields(cause: MemberRtCause, count: number): MemberRtFields {
    return cause === 'c' ? { fail: `${count}/${connection.legs}` } : { conns: count };
  }

  function countSuppressed(line: Line, reason: Hindrance | 'grace'): void {
    const { cause, uptime, key, denied, lat } = line;
    const window = windows.suppressed[reason][cause];
    if (window.add(uptime, key, connection.legs)) {
      if (cause === 'a' && (reason === 'grace' || reason === 'not-connected')) cycles.noteDenyHit();
      window.clear();
      if (markers.takeTurn('suppressed', cause)) markers.send('suppressed', { cause, reason, ...addressOf(line) }, lat);
    }
    if (!denied) return;
    if (reason === 'grace') cycles.noteDenyHit();
    if (markers.takeTurn('suppressed', cause)) markers.send('suppressed', { cause, reason, leg: key }, lat);
  }

  function shadow({ cause, lat }: Line, count: number): void {
    windows.clearCause(cause);
    shadowPending[cause] += 1;
    if (!markers.takeTurn('shadow', cause)) return;
    markers.send('shadow', { cause, n: shadowPending[cause], ...countFields(cause, count) }, lat);
    shadowPending[cause] = 0;
  }

  function lookForClue({ cause, uptime, key, denied, lat }: Line, count: number): void {
    const { resetRun } = windows;
    if (cause === 'b' && resetRun.add(uptime, key)) {
      triggers.onClue(cause, lat, () => ({ conns: resetRun.count(), dur: formatMemberRtSeconds(resetRun.seconds()) }));
    } else if (denied) {
      cycles.noteDenyHit();
      triggers.onClue(cause, lat, () => ({ leg: key, ...countFields(cause, count) }));
    }
  }

  function countLine(line: Line): void {
    const { cause, uptime, key, lat } = line;
    if (cause === 'a') slot.noteDeniedLine(clock.now() - lat);
    const isHit = windows.main[cause].add(uptime, key, connection.legs);
    const count = windows.main[cause].count();
    if (isHit) {
      if (cause === 'a') cycles.noteDenyHit();
      if (actCauses.includes(cause)) {
        return triggers.onHit(cause, lat, countFields(cause, count), () => addressOf(line));
      }
      shadow(line, count);
    } else if (markers.takeTurn('observed', cause)) {
      markers.send('observed', { cause, ...countFields(cause, count), ...addressOf(line) }, lat);
    }
    lookForClue(line, count);
  }

  function followUptime(uptime: number, isReload: boolean): void {
    if (!anchor.follow(uptime, isReload)) return;
    windows.clearWindows();
    dialMap.clear();
  }

  function readInFull(text: string): void {
    const { uptime, reload, kind, key, denied = false } = classifyPlainText(text);
    if (uptime !== null) followUptime(uptime, reload);
    dialMap.read(text);
    // With a single leg, a failed test says nothing that its connections do not.
    if (kind === 'none' || uptime === null || (kind === 'c' && connection.legs < 2)) return;

    const line = { cause: kind, uptime, key, denied, lat: anchor.lagOf(uptime) };
    const reason = context.hindrance() ?? (anchor.isInGrace(uptime) ? 'grace' : null);
    if (reason) countSuppressed(line, reason);
    else countLine(line);
  }

  return function onLine(raw: string | null | undefined): void {
    const routine = ROUTINE_LINE.exec(raw ?? '');
    if (!routine) return readInFull(memberRtPlain(raw));
    followUptime(Number(routine[1]), false);
    if (routine[3]) dialMap.note(routine[2] ?? '', routine[3], routine[4] ?? '');
  };
}
