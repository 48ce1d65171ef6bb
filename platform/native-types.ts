import type { TcpSocketLike } from './tcp';

/**
 * The app's native part as the app sees it. An installed build may be older than its
 * scripts, so every operation may be missing, and every answer is outside input.
 */
type Operation<Arguments extends readonly unknown[] = []> = (...args: Arguments) => Promise<unknown>;

export interface BoxModule {
  /** The native runtime configuration; read it afresh on every use. */
  readonly rc?: unknown;

  hello?: Operation;
  initLibrary?: Operation;
  libInitialize?: Operation;
  requireVpnPermissionWithOutcome?: Operation;
  statusEventInit?: Operation;
  setProfile?: Operation<[profileText: string, nodeName: string]>;
  boxOpen?: Operation;
  boxClose?: Operation;
  boxForceKill?: Operation;
  resetNetworkStack?: Operation;
  requestTunnelRepair?: Operation<[level: string]>;
  getStatus?: Operation;
  getSrsCacheDir?: Operation;
  buildEngineProfile?: Operation<[requestText: string]>;

  getProcessRestartState?: Operation;
  getNativeVpnAliveState?: Operation;
  startAliveHeartbeat?: Operation;
  stopAliveHeartbeat?: Operation;
  captivePortalEndpointsDownHint?: Operation;
  captivePortalPauseAck?: Operation;
  captivePortalConsumePendingAction?: Operation;
  detectAndroid16NetworkAnomaly?: Operation;
  bindProcessToVpnNetwork?: Operation;
  unbindProcessFromNetwork?: Operation;
  getCarrierInfo?: Operation;
  verifyDnsTxtSignature?: Operation<[message: string, signature: string, publicKey: string]>;
  tcpPing?: Operation<[host: string, port: number, timeoutMs: number]>;

  /** What the engine has counted; a missing one tells nothing. */
  getWhatsappSocketAttribSnapshot?: Operation;
  getWhatsappSocketPhaseSnapshot?: Operation;
  getTelegramDcConnectSnapshot?: Operation;
  getPerCarrierHy2DegradeSnapshot?: Operation;
  getRealAppGvFlowSnapshot?: Operation;
  getPerDomainByteSnapshot?: Operation;
  getLastPlayerRenderOutcomeSnapshot?: Operation;
  /** Probes that the native part runs once a process. */
  runCronetProbe?: Operation;
  runProbePlaybackEngine?: Operation<[target: Record<string, unknown>]>;
  runReadoutDetectorVector?: Operation<[appSessionId: string, playbackAttemptId: string]>;
  runUidAttributionProbe?: Operation;
  runForegroundSnapshotProbe?: Operation;
}

export interface TimerWindowModule {
  openTimerWindow?: Operation<[reason: string, holdMs: number]>;
  closeTimerWindow?: Operation<[id: number, reason: string]>;
  closeAllTimerWindows?: Operation<[reason: string]>;
  ackTimerWindowTick?: Operation<[id: number, delayMs: number]>;
  scheduleRenewWake?: Operation<[fireAtMs: number]>;
  cancelRenewWake?: Operation<[reason: string]>;
  ackHeadlessTick?: Operation<[seq: number, delayMs: number]>;
}

export interface DeviceManagerModule {
  getDeviceId?: Operation;
  getPlatform?: () => unknown;
}

/** Opens a raw connection through the running tunnel. */
export type OpenTunnelTcp = (host: string, port: number, timeoutMs: number) => TcpSocketLike;

export type NativeEventName = 'VPNLifecycle' | 'status' | 'console.log';

export interface NativeEvents {
  addListener(event: NativeEventName, listener: (payload: unknown) => void): { remove(): void };
}
