import { MAX_ATTEMPTS } from './limits';

const NODE_DOWN_THRESHOLD = 3;
const SNI_BLOCK_ROTATION_THRESHOLD = 3;

interface FailureKind {
  isTlsBlock: boolean;
  /** The user has not let the app open a tunnel. */
  lacksConsent: boolean;
  /** No node has been tried. */
  isOutage: boolean;
}

/** Counts the attempts of one episode and the failures in a row. Nobody else changes a count. */
export class Tally {
  private attempts = 0;
  /** Over all episodes of the supervised tunnel. */
  private allAttempts = 0;
  private failures = 0;
  private tlsBlocks = 0;
  private consentFailures = 0;

  get counts() {
    return {
      attemptCount: this.attempts,
      churnCount: this.allAttempts,
      consecutiveFailures: this.failures,
      tlsBlockedFailures: this.tlsBlocks,
      vpnConsentFailures: this.consentFailures,
    };
  }

  get attemptCount(): number {
    return this.attempts;
  }

  nextAttempt(): number {
    this.allAttempts += 1;
    return (this.attempts += 1);
  }

  /** The next attempt follows the one of this number. */
  countFrom(attempt: number): void {
    this.attempts = attempt;
  }

  /** No attempt can help any more: the next scheduling ends the episode. */
  spendAttempts(): void {
    this.attempts = MAX_ATTEMPTS;
  }

  noteFailure({ isTlsBlock, lacksConsent, isOutage }: FailureKind): void {
    if (!isOutage) this.failures += 1;
    this.tlsBlocks = isTlsBlock ? this.tlsBlocks + 1 : 0;
    this.consentFailures = lacksConsent ? this.consentFailures + 1 : 0;
  }

  /** How often in a row the network has blocked the node's name, once that is a pattern, and then anew. */
  takeTlsBlocks(): number | null {
    if (this.tlsBlocks < SNI_BLOCK_ROTATION_THRESHOLD) return null;
    const taken = this.tlsBlocks;
    this.tlsBlocks = 0;
    return taken;
  }

  /** The same for failures of any kind, which speak against the node. */
  takeNodeFailures(): number | null {
    if (this.failures < NODE_DOWN_THRESHOLD) return null;
    const taken = this.failures;
    this.failures = 0;
    return taken;
  }

  /** Failures on the old network say nothing about the new one. The user's consent knows no network. */
  forgiveNetwork(): void {
    this.attempts = this.failures = this.tlsBlocks = 0;
  }

  clear(): void {
    this.forgiveNetwork();
    this.consentFailures = 0;
  }
}
