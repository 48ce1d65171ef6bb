import type { JsonRecord } from '@/utils/common/check';

/** What other services tell the routing. Until they do, there is no dynamic origin to choose. */
export class RoutingInputs {
  dynamicOrigins: readonly string[] = [];
  /** Whether the tunnel is up; null before the first report. It decides which origins can be reached. */
  tunnelUp: boolean | null = null;
  exhaustedHandler: (() => unknown) | null = null;
  markerContext: (() => JsonRecord) | null = null;
  /** Resolves when the stored dynamic origins have been read. */
  hydration: Promise<unknown> | null = null;

  /** Says that no built-in origin could be reached. */
  async reportExhausted(): Promise<void> {
    try {
      await this.exhaustedHandler?.();
    } catch {
      // The request that met dead origins goes on without the handler's help.
    }
  }
}
