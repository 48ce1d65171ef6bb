/*
 * Translates the reason for a refused tunnel start into the title and body of a banner. Both
 * exported functions look the reason up in the same table, and an unknown reason gives a general
 * title with an empty body.
 */
import { brandDisplayName } from '@/utils/brand';

interface Advice {
  title: string;
  /**
   * A function, so the brand's name is filled in when the banner is built and not when the module
   * loads.
   */
  body(brand: string): string;
}

/** By the reason for which the phone's system refused to start the tunnel. */
const ADVICE: Readonly<Record<string, Advice>> = {
  harmonyos_selfstart_required: {
    title: '需要在系統設定中開啟自啟動',
    body: (brand) =>
      `無法建立 VPN 連線。請進入「系統設定 → 應用 → ${brand} → 啟動管理 / 應用啟動」,開啟「自啟動」與「關聯啟動」,再回來重試。`,
  },
  xiaomi_selfstart_required: {
    title: '需要在 MIUI 中開啟自啟動',
    body: (brand) =>
      `無法建立 VPN 連線。請進入「設定 → 應用設定 → 應用管理 → ${brand} → 自啟動」開啟,並把 ${brand} 加入「省電與電量 → 應用智能省電」白名單,再回來重試。`,
  },
  coloros_selfstart_required: {
    title: '需要在 ColorOS 中開啟自啟動',
    body: (brand) =>
      `無法建立 VPN 連線。請進入「設定 → 電池 → 應用耗電管理 → ${brand}」開啟「允許後台執行」與「允許自啟動」,再回來重試。`,
  },
  funtouchos_selfstart_required: {
    title: '需要在 vivo 設定中開啟自啟動',
    body: (brand) =>
      `無法建立 VPN 連線。請進入「設定 → 電池 → 後台高耗電 → ${brand}」開啟「允許後台執行」,並到「i 管家 → 應用管理」開啟自啟動,再回來重試。`,
  },
  system_always_on_conflict: {
    title: '系統已有其他 VPN 占用',
    body: (brand) =>
      `系統設定中已有其他 VPN 應用設為「永遠開啟」,${brand} 無法接管 VPN。請進入「設定 → 網路與網際網路 → VPN」,把該選項關閉後再回來重試。`,
  },
  foreground_restricted: {
    title: '系統限制後台啟動',
    body: (brand) =>
      `Android 系統因省電 / 後台限制阻擋 ${brand} 啟動 VPN service。請確認 ${brand} 沒有被「省電優化」或「自動管理電池」鎖住,並嘗試重新開啟 app。`,
  },
};

export const vendorRejectBannerTitle = (errorReason: string): string => ADVICE[errorReason]?.title ?? '無法建立 VPN 連線';

/**
 * For an unknown reason the optional chain stops before `brandDisplayName` is called.
 */
export const vendorRejectBannerBody = (errorReason: string): string => ADVICE[errorReason]?.body(brandDisplayName()) ?? '';
