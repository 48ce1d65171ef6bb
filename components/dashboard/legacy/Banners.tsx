/*
 * Shows up to three notices, one beneath the other: a system advisory, a refusal reported for the
 * device, and a lost network. Each has its own condition, so several can stand together, and their
 * order is fixed. Banners picks the words and the tone, while Banner draws the common frame. Only
 * the refusal carries buttons; the other two stay for as long as the props ask for them.
 */
import type { ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { Fonts, radius, space, theme, type } from '@/components/theme';
import { Icon, type IconName, TextButton } from '@/components/ui';
import { type BannersProps, vendorRejectBannerBody, vendorRejectBannerTitle } from '@/utils/dashboard/legacy/view';

import { noticeColors, type NoticeTone } from './Notice';

/**
 * Stem of the refusal's test ids: Banner appends .title, .body and .diagCode to it, and the
 * buttons below append .openSettings and .dismiss.
 */
const REJECT_ID = 'dashboard.vendorRejectBanner';

/** What stands between the user and a working tunnel, and is not the app's to mend. */
export function Banners(props: BannersProps) {
  // The advisory is hidden by null alone. A value of 0 still shows it, with persistMs=0 in its
  // code.
  const { android16PersistedMs, vendorReject, isOffline, onOpenGuide, onDismissVendorReject } = props;
  const { dangerDark, textSecondary, white } = theme();
  return (
    <>
      {android16PersistedMs !== null && (
        <Banner
          body="部分 app 可能繞過 VPN，建議用內建瀏覽器訪問國際網站。"
          code={`android16-udp-leak / persistMs=${android16PersistedMs}`}
          label="Android 16 系統限制提示"
          testID="dashboard.android16AdvisoryBanner"
          title="📱 Android 16 系統限制"
          tone="warning"
        />
      )}
      {vendorReject && (
        <Banner
          body={vendorRejectBannerBody(vendorReject.errorReason)}
          code={`${vendorReject.errorReason} / ${vendorReject.deviceClass}`}
          icon="error-outline"
          testID={REJECT_ID}
          title={vendorRejectBannerTitle(vendorReject.errorReason)}
          tone="error"
        >
          <View style={styles.buttons}>
            <TextButton
              accessibilityLabel="前往系統設定"
              color={white}
              label="前往設定"
              onPress={onOpenGuide}
              style={[styles.button, { backgroundColor: dangerDark }]}
              testID={`${REJECT_ID}.openSettings`}
            />
            <TextButton
              accessibilityLabel="關閉提示"
              color={textSecondary}
              label="稍後再說"
              onPress={onDismissVendorReject}
              style={[styles.button, { backgroundColor: white }]}
              testID={`${REJECT_ID}.dismiss`}
            />
          </View>
        </Banner>
      )}
      {isOffline && (
        <Banner
          body="目前沒有可用網路,VPN 連線會暫停 — 等網路恢復就會自動接回,不用重新連線。"
          icon="wifi-off"
          label="網路不穩定,VPN 連線可能暫停"
          testID="dashboard.offlineBanner"
          title="網路不穩定"
          tone="warning"
        />
      )}
    </>
  );
}

interface BannerProps {
  tone: NoticeTone;
  /**
   * When absent, the title begins at the edge; the advisory goes without one and has an emoji in
   * its title.
   */
  icon?: IconName;
  title: string;
  /** Read out for the banner; the title when absent. */
  label?: string;
  body: string;
  /** For the support. */
  code?: string;
  testID: string;
  /**
   * Drawn between the body and the code, so the refusal's buttons stand above its code.
   */
  children?: ReactNode;
}

/**
 * The label falls back to the title only when it is undefined. The offline banner passes a longer
 * sentence to be read out, whereas the refusal passes none and is announced by its title.
 */
function Banner({ tone, icon, title, label = title, body, code, testID, children }: BannerProps) {
  // The tone colours the frame, the icon and the title; the body and the code keep the theme's
  // neutral text colours.
  const { ink, ground, border } = noticeColors(tone);
  const { textSecondary, textMuted } = theme();
  return (
    <View
      accessibilityLabel={label}
      accessibilityRole="alert"
      style={[styles.banner, { backgroundColor: ground, borderColor: border }]}
      testID={testID}
    >
      <View style={styles.head}>
        {icon && <Icon color={ink} name={icon} size={19} />}
        <Text style={[styles.title, { color: ink }]} testID={`${testID}.title`}>
          {title}
        </Text>
      </View>
      <Text style={[styles.body, { color: textSecondary }]} testID={`${testID}.body`}>
        {body}
      </Text>
      {children}
      {code !== undefined && (
        <Text selectable style={[styles.code, { color: textMuted }]} testID={`${testID}.diagCode`}>
          診斷代碼:{code}
        </Text>
      )}
    </View>
  );
}

/**
 * The sheet is built once, when the module loads, so it holds sizes and fonts only. Colours come
 * from theme() and noticeColors() during render and are laid over it inline.
 */
const styles = StyleSheet.create({
  banner: { gap: 6, paddingHorizontal: space.md, paddingVertical: 12, borderWidth: 1, borderRadius: radius.lg },
  head: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  title: { ...type.strong, flex: 1, fontWeight: '700' },
  body: { ...type.label, fontWeight: '400' },
  buttons: { flexDirection: 'row', gap: space.sm, marginVertical: space.xs },
  button: { flex: 1, minHeight: 44, borderRadius: radius.md },
  code: { fontFamily: Fonts.mono, fontSize: 11, lineHeight: 16 },
});
