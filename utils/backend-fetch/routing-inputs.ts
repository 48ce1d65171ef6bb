import type { JsonRecord } from '@/utils/check';

/** What other services tell the routing. Until they do, there is no dynamic origin to choose. */
export class RoutingInputs {
  dynamicOrigins: readonly string[] = [];
  /** Whether the tunnel is up; null before the first report. It decides which origins can be reached. */
  tunnelUp: boolean | null = null;
  exhaustedHandler: (() => unknown) | null = null;
  markerContext: (() => JsonRecord) | null = null;
  private hydration: Promise<unknown> | null = null;

  /** Takes the promise that settles when the stored dynamic origins have been read. */
  setHydration(hydration: Promise<unknown>): void {
    this.hydration = hydration.catch(() => null); // Without stored origins the routing goes on with none.
  }

  get hydrated(): Promise<unknown> | null {
    return this.hydration;
  }

  /** Says that no built-in origin could be reached. */
  async reportExhausted(): Promise<void> {
    try {
      await this.exhaustedHandler?.();
    } catch {
      // The request that met dead origins goes on without the handler's help.
    }
  }
}
