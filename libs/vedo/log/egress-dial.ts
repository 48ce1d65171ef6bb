import { recordExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import type { EngineLine } from './engine-line';

/** Part of every dial of a leg with an egress of its own, and of few other lines. */
export const EGRESS_MARK = '-ge';

const DIAL = /outbound\/[\w-]+\[((?:reality|trojan|hy2)-ge[^\]]*|vless-fb-(?:[^\]]*-)?ge)\]: outbound .*connection to /;

/** The egress leg that this line tells a dial of. */
export const readEgressDial = (text: string): string | undefined =>
  text.includes(EGRESS_MARK) ? DIAL.exec(text)?.[1] : undefined;

/** Remembers which egress leg the engine dialled last. */
export function createEgressDialWatch() {
  let leg: string | null = null;
  return {
    observe({ text }: EngineLine): void {
      const dialled = readEgressDial(text);
      if (dialled === undefined || dialled === leg) return;
      leg = dialled;
      recordExitSnapshot({ leg });
    },
    forget(): void {
      leg = null;
    },
    getMostRecentGeDialLeg: (): string | null => leg,
  };
}
