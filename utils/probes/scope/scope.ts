/** The tunnel that a measurement belongs to. Scopes of one generation share one signal. */
export interface VpnProbeScope {
  readonly generation: number;
  readonly signal: AbortSignal;
}

export interface VpnProbeAbortLink {
  readonly controller: AbortController;
  /** Takes the controller off the scope without aborting it. */
  unlink(): void;
}

let generation = 0;
/** Of every scope, and of every request that was linked to one. */
const signals = new WeakSet<AbortSignal>();
let shared = createController();

function createController(): AbortController {
  const controller = new AbortController();
  signals.add(controller.signal);
  return controller;
}

function abortQuietly(controller: AbortController): void {
  try {
    controller.abort();
  } catch {
    // A listener of somebody else's failed; the signal is aborted all the same.
  }
}

/** Take it before the first wait of a measurement and test it after every wait. */
export function getVpnProbeScope(): VpnProbeScope {
  if (shared.signal.aborted) shared = createController();
  return { generation, signal: shared.signal };
}

/** Whether a request with this signal is meant to go through the tunnel. */
export const isSignalOfTunnel = (signal: AbortSignal | undefined): boolean => signal !== undefined && signals.has(signal);

export function isVpnProbeScopeActive(scope: VpnProbeScope): boolean {
  return scope.generation === generation && !scope.signal.aborted;
}

/** A controller for one request, aborted together with the scope. */
export function createVpnProbeAbortController({ signal }: VpnProbeScope): VpnProbeAbortLink {
  const controller = createController();
  const abort = () => abortQuietly(controller);
  if (signal.aborted) abort();
  else signal.addEventListener('abort', abort, { once: true });
  return { controller, unlink: () => signal.removeEventListener('abort', abort) };
}

/**
 * Ends everything that measures the current tunnel, and what is remembered to measure it again.
 * Call it when the tunnel goes down, whoever has ended it, or gets another profile. Every abort
 * listener has run when it returns.
 */
export function cancelVpnProbes(): void {
  generation += 1;
  abortQuietly(shared);
}
