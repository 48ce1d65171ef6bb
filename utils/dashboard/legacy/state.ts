import type { ActiveDevice } from '@/utils/connection-manager';
import type { IpListNode, RowSelection } from '@/utils/nodes/rows';
import type { NativeReason } from '@/utils/tunnel/engine';

/** The phone's system has refused to start the tunnel's service. */
export type VendorReject = Pick<
  NativeReason,
  'errorReason' | 'deviceClass' | 'manufacturer' | 'brand' | 'model' | 'sdkInt' | 'isHarmonyOs' | 'emuiVersion'
>;

interface QuotaCountdown {
  remainingTrafficMb: number | null;
  remainingDurationMinutes: number | null;
  isLimited: boolean;
  displayText: string;
}

export interface TierInfo {
  tierName: string;
  /** 0 without a limit, as is the next. */
  downloadLimitMbps: number;
  uploadLimitMbps: number;
  currentDownloadBps: number;
  currentUploadBps: number;
  isThrottled: boolean;
  throttleReason: string;
}

/** What the dashboard keeps for brands without member sign-in. */
export interface LegacyState extends Omit<RowSelection, 'isVpnConnected'> {
  /** The backend's rows. */
  ipList: readonly IpListNode[];
  connectedNodeName: string | null;
  /** Otherwise a connect takes the nearest row. */
  userPickedRegion: boolean;
  isSwitchingNode: boolean;
  /** The switch button was pressed, and further presses are waited out. */
  switchDebouncing: boolean;

  vendorReject: VendorReject | null;
  android16Advisory: boolean;
  kickModalVisible: boolean;
  maxDevices: number;
  activeDevices: readonly ActiveDevice[];
  upgradeFormVisible: boolean;

  quotaCountdown: QuotaCountdown;
  tierInfo: TierInfo;
}

export const NO_QUOTA: QuotaCountdown = {
  remainingTrafficMb: null,
  remainingDurationMinutes: null,
  isLimited: false,
  displayText: '',
};

export const DEFAULT_TIER: TierInfo = {
  tierName: '標準會員',
  downloadLimitMbps: 0,
  uploadLimitMbps: 0,
  currentDownloadBps: 0,
  currentUploadBps: 0,
  isThrottled: false,
  throttleReason: '',
};

export const initialLegacyState = (): LegacyState => ({
  ipList: [],
  selectedRegion: 0,
  connectedRegion: null,
  pendingSwitchRegion: null,
  connectedNodeName: null,
  userPickedRegion: false,
  isSwitchingNode: false,
  switchDebouncing: false,
  vendorReject: null,
  android16Advisory: false,
  kickModalVisible: false,
  maxDevices: 1,
  activeDevices: [],
  upgradeFormVisible: false,
  quotaCountdown: NO_QUOTA,
  tierInfo: DEFAULT_TIER,
});
