/** The one tag that excludes all others. */
export const ALL_NORMAL_TAG_KEY = 'all_normal';

/** What a member may tick for his report, in the order shown. The backend knows no other keys. */
export const FEEDBACK_TAG_OPTIONS: readonly { key: string; label: string }[] = [
  { key: ALL_NORMAL_TAG_KEY, label: '一切正常（沒有問題）' },
  { key: 'youtube_blocked', label: '無法開啟 YouTube（油管）' },
  { key: 'youtube_login_required', label: '打開 YouTube 時要求登入 / 確認你不是機器人' },
  { key: 'video_slow', label: '影片很卡 / 載入很慢' },
  { key: 'connected_no_network', label: '已連線但無法上網' },
  { key: 'cannot_connect', label: 'VPN 連不上 / 一直連線中' },
  { key: 'whatsapp_blocked', label: '無法使用 WhatsApp' },
  { key: 'other_service_blocked', label: '其他服務無法使用（Google / IG / Telegram…）' },
  { key: 'app_unstable', label: 'App 不穩定 / 閃退' },
];

export const FEEDBACK_TEXT_LENGTH = 500;

/** The selection after a tap on a tag; it keeps the order in which its tags were ticked. */
export function toggleFeedbackTag(selected: readonly string[], key: string): string[] {
  if (selected.includes(key)) return selected.filter((one) => one !== key);
  if (key === ALL_NORMAL_TAG_KEY) return [key];
  return [...selected.filter((one) => one !== ALL_NORMAL_TAG_KEY), key];
}
