import { MEMBER_RT_LINE_PREFILTER } from '@/utils/tunnel/engine';
import { quietly } from '../quietly';

/** The one of the wanted fragments that routine lines may hold; without the blank before it, it is found sooner. */
const IN_ROUTINE_LINES = 'connection to ';

type Handler = (line: string) => void;

const isWanted = (line: string, isRoutine: boolean) =>
  isRoutine ? line.includes(IN_ROUTINE_LINES) : MEMBER_RT_LINE_PREFILTER.some((fragment) => line.includes(fragment));

interface Slot {
  handler: Handler;
  /** Asked about the other lines. */
  wantsAny(): boolean;
}

function isAnyWanted({ wantsAny }: Slot): boolean {
  try {
    return wantsAny();
  } catch {
    // As for a handler that fails: the engine goes on.
    return false;
  }
}

/** Hands the lines that speak of a member's run-time trouble to the one who judges them. */
export function createRunTimeLines() {
  let slot: Slot | null = null;

  return {
    offer(line: string, isRoutine: boolean): void {
      if (slot && (isWanted(line, isRoutine) || isAnyWanted(slot))) quietly(slot.handler, line);
    },

    setMemberRtLineHandler(handler: Handler | null, wantsAny = (): boolean => false): void {
      slot = handler && { handler, wantsAny };
    },
    clearMemberRtLineHandler(known: Handler): void {
      if (slot?.handler === known) slot = null;
    },
  };
}

export type RunTimeLines = ReturnType<typeof createRunTimeLines>;
