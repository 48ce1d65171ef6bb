import type { ConnectionContext } from './device';

/** The connection that the backend knows of, from its record until it is forgotten. */
export class RecordedConnection {
  /** The tunnel is up and the heartbeat is meant to run. */
  isTunnelReady = false;
  /** Lets work that waited see that a disconnect came meanwhile. */
  timesForgotten = 0;
  private held: { context: ConnectionContext; life: AbortController } | null = null;

  get isConnected(): boolean {
    return this.held !== null;
  }

  /** `ended` aborts when the connection is forgotten; a move to another node does not end it. */
  get current(): { context: ConnectionContext; ended: AbortSignal } | null {
    return this.held && { context: this.held.context, ended: this.held.life.signal };
  }

  record(context: ConnectionContext): void {
    this.held = { context, life: this.held?.life ?? new AbortController() };
  }

  forget(): void {
    this.timesForgotten += 1;
    this.held?.life.abort();
    this.held = null;
    this.isTunnelReady = false;
  }
}
