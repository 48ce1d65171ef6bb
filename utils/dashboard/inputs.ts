import type { Animated } from 'react-native';
import { DEFAULT_CLIENT_PERMISSIONS, type ClientPermissions } from '@/utils/credentials/jwt';
import type { NodeLatencies } from '@/utils/nodes/latency';
import { NO_PUBLIC_IP, type PublicIpState } from '@/utils/probes/public-ip';

/** How far the screen is with making sure of a tunnel that was up before the app left the foreground. */
export type WarmResumePhase = 'idle' | 'hold' | 'crossfade' | 'confirming' | 'recovering';

/** What the screen's hooks last gave. Handlers read it when they act. */
export interface DashboardInputs {
  token: string | null;
  permissions: ClientPermissions;
  signOut(): Promise<void>;
  isAnonymous: boolean;
  signInAnonymous(): Promise<void>;
  biometricAvailable: boolean;
  biometricEnabled: boolean;
  /** Resolves to whether quick sign-in has come to the wanted state. */
  toggleBiometric(enable: boolean): Promise<boolean>;
  /** After a sign-in with a password: what to offer quick sign-in with. */
  pendingBiometricEnablePromptRefreshToken: string | null;
  clearPendingBiometricEnablePrompt(): void;
  syncBiometricEnabledSnapshot(): Promise<void>;
  warmResume: {
    phase: WarmResumePhase;
    confirmationScale?: Animated.Value;
    begin(shouldRun: boolean): boolean;
    confirm(): void;
    recover(): void;
    cancel(): void;
  };
  publicIp: PublicIpState & { forget(): void; refetch(): void; refetchOnce(): void };
  latencies: NodeLatencies;
  showToast(text: string, type: 'success' | 'info' | 'error'): void;
  router: { push(path: string): void };
}

const nothing = () => undefined;

/** Stands until the hooks have been heard. */
export const NO_INPUTS: DashboardInputs = {
  token: null,
  permissions: DEFAULT_CLIENT_PERMISSIONS,
  signOut: async () => undefined,
  isAnonymous: false,
  signInAnonymous: async () => undefined,
  biometricAvailable: false,
  biometricEnabled: false,
  toggleBiometric: async () => false,
  pendingBiometricEnablePromptRefreshToken: null,
  clearPendingBiometricEnablePrompt: nothing,
  syncBiometricEnabledSnapshot: async () => undefined,
  warmResume: { phase: 'idle', begin: () => false, confirm: nothing, recover: nothing, cancel: nothing },
  publicIp: { ip: NO_PUBLIC_IP, isLoading: true, error: false, forget: nothing, refetch: nothing, refetchOnce: nothing },
  latencies: {
    latencyMap: {},
    measureAll: async () => undefined,
    getRawLatencySnapshot: () => ({}),
    waitForMeasurePass: async () => false,
  },
  showToast: nothing,
  router: { push: nothing },
};
