/*
 * Holds the wording of the protocol test card: its rows in display order, a label for each phase
 * and a text for each reason a test can give. `humaniseReason` tries the text for reason and
 * detail together and falls back to the reason's own, so an unlisted detail never reaches the
 * screen raw.
 */
import { DIAGNOSTIC_PROTOCOL_IDS } from '@/settings/engine';
import type { IsolatedTestPhase, IsolatedTestReason } from '@/utils/diagnostics/isolated-test';

/** In the order in which they are shown. */
export const PROTOCOLS = [
  { id: DIAGNOSTIC_PROTOCOL_IDS.sk6Direct, label: 'SK6 直連', description: 'SK6 原始直連通道' },
  { id: DIAGNOSTIC_PROTOCOL_IDS.vlessReality, label: 'Reality', description: 'VLESS + Reality TLS 偽裝' },
  { id: DIAGNOSTIC_PROTOCOL_IDS.trojan, label: 'Trojan', description: 'Trojan + TLS' },
  { id: DIAGNOSTIC_PROTOCOL_IDS.hysteria2, label: 'Hysteria2', description: 'Hysteria2 QUIC' },
  { id: DIAGNOSTIC_PROTOCOL_IDS.vlessFb, label: '海外加速 (CF)', description: 'VLESS + Cloudflare Workers (海外加速)' },
] as const;

/**
 * Used both for a row that is not offered and for a test that found no matching outbound, so the
 * two read alike.
 */
export const NOT_ON_THIS_NODE = '此節點未配置此協議';

/**
 * The `Record` type demands a label for each phase, so a new phase without one does not compile.
 */
const PHASE_LABELS: Record<IsolatedTestPhase, string> = {
  building: '建立連線票證...',
  isolating: '產生隔離配置...',
  installing: '安裝測試 profile...',
  connecting: '建立隧道...',
  probing: '探測網站...',
  restoring: '清除測試 profile...',
  done: '完成',
};

export const phaseLabel = (phase: IsolatedTestPhase): string => PHASE_LABELS[phase];

/**
 * Complete by its type, which lets `humaniseReason` end here without a further fallback.
 */
const REASON_TEXTS: Record<IsolatedTestReason, string> = {
  'isolation-build-failed': '無法建立單協議測試設定',
  'config-resolve-failed': '無法建立單協議測試設定',
  'base-config-build-failed': '無法建立連線票證,請稍後再試',
  'engine-init-failed': '引擎初始化失敗',
  'set-profile-failed': '安裝測試配置失敗',
  'tunnel-open-failed': '隧道啟動失敗',
  'tunnel-up-timeout': '隧道建立逾時',
  'probe-failed': '網站探測失敗',
  'probe-suppressed-switch': '節點切換中，網站探測已略過',
  'restore-failed': '測試完成但清除配置失敗',
};

/**
 * Shared by the two reasons that concern the test's configuration. `no-matching-outbound` is left
 * out, so under `config-resolve-failed` it reads as the general text.
 */
const PROFILE_DETAILS = {
  'base-config-invalid': '節點配置格式異常,無法建立單協議測試',
  'ios-native-build-unsupported': 'iOS 暫不支援單協議隔離測試',
  'native-build-failed': '無法建立單協議測試設定,請稍後再試',
};

/** The details that say more than their reason. */
const DETAIL_TEXTS: Partial<Record<IsolatedTestReason, Record<string, string>>> = {
  'isolation-build-failed': {
    ...PROFILE_DETAILS,
    'no-matching-outbound': NOT_ON_THIS_NODE,
    'string-payload-unsupported': '無法建立單協議測試設定 (payload 格式)',
  },
  'config-resolve-failed': PROFILE_DETAILS,
  'base-config-build-failed': {
    'diagnostic-not-logged-in': '請先登入',
    'diagnostic-no-node-selected': '請先選擇節點',
    'diagnostic-no-vless-node': '無可用的海外加速節點',
    'diagnostic-node-config-missing': '找不到節點配置,請重新整理節點列表',
    'diagnostic-ticket-issue-failed': '連線票證簽出失敗,請稍後再試',
  },
};

/**
 * A `Map` made of the object's own entries finds no inherited names such as `constructor`. A
 * reason without details, such as `probe-failed`, gives an empty map and so its general text.
 */
export function humaniseReason(reason: IsolatedTestReason, reasonDetail = ''): string {
  return new Map(Object.entries(DETAIL_TEXTS[reason] ?? {})).get(reasonDetail) ?? REASON_TEXTS[reason];
}
