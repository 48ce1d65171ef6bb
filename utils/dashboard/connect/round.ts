import { logApp } from '@/utils/logger';

/** A connect that the app starts by itself, to bring back a lost connection. */
export interface AutoRecoverRound {
  nodeId: number | null;
}

/** How a connect ended that the app started by itself. The member's own connects leave no such line. */
export function logAutoRecover(round: Pick<AutoRecoverRound, 'nodeId'> | undefined, facts: object): void {
  if (round) logApp('info', '[VPN599] member_auto_recover', { ...facts, nodeId: round.nodeId });
}
