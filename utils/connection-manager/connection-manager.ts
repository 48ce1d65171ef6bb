import type { TokenPair } from '@/utils/token-refresh';
import { logApp } from '@/utils/logger';
import { isConnectionSwitchInFlight } from '@/utils/tunnel/connection-switch';
import { mobileResumeCoordinator } from '@/utils/tunnel/resume-coordinator';
import { RecordedConnection } from './connection';
import { resolveContext, withPlatform, type ConnectionContext } from './device';
import { reportConnect, reportDisconnect } from './device-reports';
import { Heartbeat } from './heartbeat/heartbeat';
import { getPreferredIPs, type PreferredIp } from './heartbeat/stored';
import type { HeartbeatHooks, QuotaInfo } from './heartbeat/types';
import { releaseSwitchLock, tryAcquireSwitchLock } from './switch-lock';
import type { ConnectTicket } from './ticket/connect-ticket';
import { abortInflightTicketCalls, hasInflightTicketCalls, requestedConnection } from './ticket/inflight';
import { issueTicket } from './ticket/issue';
import { getLastIssuedTicketSnapshot, type IssuedTicketSnapshot } from './ticket/snapshot';
import { ensureFreshAccessToken, type FreshnessReason, type TokenFreshnessResult } from './token-freshness';

interface RecordOptions {
  /** False while the tunnel is not up yet; `resumeHeartbeat` starts it then. */
  startHeartbeat?: boolean;
}

interface TicketOptions extends RecordOptions {
  /** False for a ticket that is not in use yet; `adoptIssuedConnection` records it later. */
  recordConnection?: boolean;
}

/** The backend's side of a connection, for brands without member sign-in: ticket, presence and heartbeat. */
export class ConnectionManager implements HeartbeatHooks {
  onQuotaUpdate: HeartbeatHooks['onQuotaUpdate'] = null;
  onForceDisconnect: HeartbeatHooks['onForceDisconnect'] = null;
  onConnectionUnstable: HeartbeatHooks['onConnectionUnstable'] = null;
  getTrafficBytes: HeartbeatHooks['getTrafficBytes'] = null;
  onNodeRefresh: HeartbeatHooks['onNodeRefresh'] = null;
  /** The pair is stored already. Outlives `cleanup`. */
  onAccessTokenRefreshed: ((pair: TokenPair) => void) | null = null;
  /** True keeps a ticket from being asked for. Outlives `cleanup`. */
  isHeldByCaptivePortal: ((detail: string) => boolean) | null = null;

  private readonly connection = new RecordedConnection();
  private readonly heartbeat = new Heartbeat(this.connection, this);
  /** The place of the last ticket that was not recorded, until it is given back. */
  private unrecorded: ConnectionContext | null = null;

  /** The endpoints that the backend last named for profiles; empty when there are none. */
  static getPreferredIPs(): Promise<PreferredIp[]> {
    return getPreferredIPs();
  }

  get quotaInfo(): QuotaInfo {
    return this.heartbeat.quotaInfo;
  }

  /** Rejects with a `DeviceLimitError`, an `ApiError`, a `TicketDenyError` or a plain error. */
  issueConnectTicket(userId: number, nodeId: number, options: TicketOptions = {}): Promise<ConnectTicket> {
    return issueTicket({
      userId,
      nodeId,
      isHeldByCaptivePortal: this.isHeldByCaptivePortal,
      freshenToken: () => this.ensureFreshAccessToken({ reason: 'pre_reconnect' }),
      onIssued: (context) => {
        if (options.recordConnection === false) this.unrecorded = context;
        else this.recordConnectionContext(context, options);
      },
    });
  }

  getLastIssuedTicketSnapshot(): IssuedTicketSnapshot {
    return getLastIssuedTicketSnapshot();
  }

  /** Records the connection of an earlier ticket, now that its tunnel has proved itself. Sends nothing. */
  async adoptIssuedConnection(userId: number, nodeId: number, options: RecordOptions = {}): Promise<void> {
    const { timesForgotten } = this.connection;
    const context = await resolveContext(userId, nodeId);
    if (this.connection.timesForgotten !== timesForgotten) return;
    this.recordConnectionContext(context, options);
    logApp('info', 'staged connect ticket connection adopted after tunnel proof', withPlatform(context));
  }

  /** Gives back the place of a ticket that is not going to be used, unless the device needs it again. Never rejects. */
  async withdrawIssuedTicket(userId: number, nodeId: number): Promise<void> {
    // A device without an id has got no ticket either.
    const context = await resolveContext(userId, nodeId).catch(() => null);
    if (!context || this.connection.isConnected || hasInflightTicketCalls()) return;
    this.unrecorded = null;
    void reportDisconnect(context);
  }

  /** Reports and records a connection that needs no ticket, unless it is ended meanwhile. */
  async connect(userId: number, nodeId: number, options: RecordOptions = {}): Promise<void> {
    const { timesForgotten } = this.connection;
    const context = await reportConnect(userId, nodeId);
    if (this.connection.timesForgotten !== timesForgotten) return void reportDisconnect(context);
    this.recordConnectionContext(context, options);
  }

  /** Ends the recorded connection and reports it, without waiting for the backend. */
  async disconnect(): Promise<void> {
    mobileResumeCoordinator.cancelPending('connection_manager_disconnect');
    // A ticket request that has gone out may have taken a place already, though its reply is no longer awaited.
    const context = this.getCurrentConnection() ?? requestedConnection() ?? this.unrecorded;
    this.unrecorded = null;
    abortInflightTicketCalls('user_disconnect');
    this.connection.forget();
    this.heartbeat.end();
    if (context) void reportDisconnect(context);
  }

  /** Forgets the connection and who listens to it, and reports nothing. */
  cleanup(): void {
    mobileResumeCoordinator.cancelPending('connection_manager_cleanup');
    this.unrecorded = null;
    this.connection.forget();
    this.heartbeat.reset();
    this.onQuotaUpdate = null;
    this.onForceDisconnect = null;
    this.onConnectionUnstable = null;
    this.getTrafficBytes = null;
    this.onNodeRefresh = null;
  }

  getCurrentConnection(): ConnectionContext | null {
    return this.connection.current?.context ?? null;
  }

  /** A connection is recorded, whether or not its tunnel is up just now. */
  isConnectionDesired(): boolean {
    return this.connection.isConnected;
  }

  isCurrentlyConnected(): boolean {
    return this.connection.isConnected && this.connection.isTunnelReady;
  }

  setTunnelReady(isReady: boolean): void {
    this.connection.isTunnelReady = isReady && this.connection.isConnected;
  }

  /** The tunnel has been opened or found up. */
  resumeHeartbeat(): void {
    this.heartbeat.resumeHeartbeat();
  }

  /** Sends one heartbeat outside the period. */
  refreshHeartbeat(): Promise<void> {
    return this.heartbeat.sendHeartbeat();
  }

  /** The app left the foreground. */
  pause(): void {
    mobileResumeCoordinator.cancelPending('connection_manager_pause');
    this.heartbeat.pause();
  }

  /** The app is back and its connection still stands. */
  resume(): void {
    this.heartbeat.resume();
  }

  ensureFreshAccessToken({ reason }: { reason: FreshnessReason }): Promise<TokenFreshnessResult> {
    return ensureFreshAccessToken(reason, (pair) => this.onAccessTokenRefreshed?.(pair));
  }

  /** Returns the token for the release, or 0 when another switch is under way. */
  tryAcquireSwitchLock(reason: string): number {
    return tryAcquireSwitchLock(reason);
  }

  releaseSwitchLock(token: number): void {
    releaseSwitchLock(token);
  }

  isSwitchInFlight(): boolean {
    return isConnectionSwitchInFlight();
  }

  private recordConnectionContext(context: ConnectionContext, { startHeartbeat = true }: RecordOptions): void {
    this.connection.record(context);
    this.connection.isTunnelReady = startHeartbeat;
    if (startHeartbeat) this.heartbeat.startHeartbeat();
  }
}

export const connectionManager = new ConnectionManager();
