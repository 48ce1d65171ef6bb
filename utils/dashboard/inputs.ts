import { NO_PUBLIC_IP } from '@/utils/public-ip';
import type { VeltraneHomeProps, WarmResumePhase } from './view-model';

/** A node whose distance can be measured. */
export interface LatencyProbe {
  id: number;
  ip: string;
  port: number;
  nodeType: string;
  config: string;
}

export interface LatencyReading {
  latency: number | null;
  measuring: boolean;
}

export type LatencyMap = Readonly<Record<number, LatencyReading>>;

export interface NodeLatencies {
  /** As shown: small changes are left out. */
  latencyMap: LatencyMap;
  measureAll(
    nodes: readonly LatencyProbe[],
    options?: { force?: boolean; source?: 'cache' | 'fresh' | 'connect-flow' | 'recovered' },
  ): Promise<void>;
  /** As measured. */
  getRawLatencySnapshot(): LatencyMap;
  /** False when no measurement runs, or it takes longer. */
  waitForMeasurePass(timeoutMs: number): Promise<boolean>;
}

/** What the screen's hooks last gave. Handlers read it when they act. */
export interface DashboardInputs {
  /** Of the member's sign-in. */
  token: string | null;
  isOnline: boolean;
  warmResume: {
    phase: WarmResumePhase;
    confirmationScale?: VeltraneHomeProps['confirmationScale'];
    begin(shouldRun: boolean): boolean;
    confirm(): void;
    recover(): void;
    cancel(): void;
  };
  publicIp: { ip: string; isLoading: boolean };
  latencies: NodeLatencies;
  showToast(text: string, type: 'success' | 'info' | 'error'): void;
  router: { push(path: string): void; replace(path: string): void };
}

const nothing = () => undefined;

/** Stands until the hooks have been heard. */
export const NO_INPUTS: DashboardInputs = {
  token: null,
  isOnline: true,
  warmResume: { phase: 'idle', begin: () => false, confirm: nothing, recover: nothing, cancel: nothing },
  publicIp: { ip: NO_PUBLIC_IP, isLoading: true },
  latencies: {
    latencyMap: {},
    measureAll: async () => undefined,
    getRawLatencySnapshot: () => ({}),
    waitForMeasurePass: async () => false,
  },
  showToast: nothing,
  router: { push: nothing, replace: nothing },
};
