import { isVpnFocusNotReady, logVpnFocusNotReady } from '@/utils/tunnel/consent-focus';
import { vedo, type NativeReason } from '@/utils/tunnel/engine';

const WORDS = {
  kelo_member: {
    consent: '连接需要您的授权：请再点一次连接，并在系统弹窗中选择“允许”',
    heldBack: '系统暂时拒绝启动 VPN，请回到前台后重试',
  },
  kelo_legacy: {
    consent: '請在系統對話框授權 VPN 後再重試連線',
    heldBack: '系統暫時拒絕啟動 VPN，請回到前景後手動重試',
  },
};

/** The system would not let the VPN start. Asks for the user's consent where that may help; answers what to tell him. */
export async function explainPermission(lane: keyof typeof WORDS, error: unknown, native: NativeReason) {
  if (isVpnFocusNotReady(error)) {
    logVpnFocusNotReady(lane);
    return '画面尚未就绪，请稍候再点一次连接';
  }
  // Whatever comes of the question, he is told what to do next.
  await vedo()
    .handleVpnConsentError(error, 'manual')
    .catch(() => undefined);
  return native.consentConfirmed === false ? WORDS[lane].heldBack : WORDS[lane].consent;
}
