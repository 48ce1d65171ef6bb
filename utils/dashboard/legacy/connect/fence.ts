import { claimTunnel, type TunnelClaim } from '@/utils/tunnel/tunnel-op';

/** A stop, a sign-out or the protocol test has overtaken the connect. Nobody needs to be told. */
export class ConnectStopped extends Error {}

export interface Fence extends TunnelClaim {
  /** Every wait of a connect goes through here: after a stop it rejects, whatever the work came to. */
  whileWanted<T>(work: Promise<T>): Promise<T>;
}

export function createFence(): Fence {
  const claim = claimTunnel();
  return {
    ...claim,
    whileWanted: (work) =>
      work.finally(() => {
        if (claim.isStopped()) throw new ConnectStopped();
      }),
  };
}
