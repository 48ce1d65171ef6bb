import { MEMBER_RT_LINE_PREFILTER } from '@/utils/engine';
import { quietly } from '../quietly';

/** The one of the wanted fragments that routine lines may hold; without the blank before it, it is found sooner. */
const IN_ROUTINE_LINES = 'connection to ';

type Handler = (line: string) => void;

const isWanted = (line: string, isRoutine: boolean) =>
  isRoutine ? line.includes(IN_ROUTINE_LINES) : MEMBER_RT_LINE_PREFILTER.some((fragment) => line.includes(fragment));

/** Hands the lines that speak of a member's run-time trouble to the one who judges them. */
export function createRunTimeLines() {
  let handler: Handler | null = null;
  let wantsAny = (): boolean => false;

  function isAnyWanted(): boolean {
    try {
      return wantsAny();
    } catch {
      // As for a handler that fails: the engine goes on.
      return false;
    }
  }

  return {
    offer(line: string, isRoutine: boolean): void {
      if (handler && (isWanted(line, isRoutine) || isAnyWanted())) quietly(handler, line);
    },

    setMemberRtLineHandler(next: Handler | null, wantsAnyLine = (): boolean => false): void {
      handler = next;
      wantsAny = wantsAnyLine;
    },
    clearMemberRtLineHandler(known: Handler): void {
      if (handler === known) handler = null;
    },
  };
}

export type RunTimeLines = ReturnType<typeof createRunTimeLines>;
