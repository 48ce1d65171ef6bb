/*
 * Draws the three ways in which redeeming a code can end, each as a component that the page picks
 * by `ok`. Success and the unconfirmed case are cards that lead on to the records, while failure
 * is a plain notice without a button. All are live regions, so a screen reader tells of the answer
 * although the focus stays on the form.
 */
import { StyleSheet, Text, type TextStyle, View } from 'react-native';

import { keloIcons } from '@/components/branded/assets';
import { radius, space, steadyDigits, theme, type, warningColors } from '@/components/theme';
import { Card, Icon, IconImage, MainButton } from '@/components/ui';
import type { RedeemResultView } from '@/utils/commerce/redeem-screens';

/**
 * The confetti is placed within these measures. The check mark, 56 wide and centred, spans 42 to
 * 98 of the 140, so the pieces end before it (30 + 9 = 39) or begin after it (102).
 */
const MARK = { width: 140, height: 64 };

/** Places within the mark's box. */
const CONFETTI = [
  { left: 4, top: 30, angle: 20, color: '#2fc77f' },
  { left: 18, top: 8, angle: -35, color: '#f5b83d' },
  { left: 20, top: 52, angle: 60, color: '#5ab4f0' },
  { left: 30, top: 27, angle: -70, color: '#ff8a70' },
  { left: 102, top: 4, angle: 40, color: '#5ab4f0' },
  { left: 106, top: 34, angle: -20, color: '#f5b83d' },
  { left: 114, top: 54, angle: 75, color: '#ff8a70' },
  { left: 126, top: 18, angle: -55, color: '#2fc77f' },
];

interface SuccessCardProps {
  /**
   * Narrowed to the successful branch, so the figures can be read without a check; the caller has
   * to test `ok` first.
   */
  grant: Extract<RedeemResultView, { ok: true }>;
  onGoHome: () => void;
  onViewRecords: () => void;
}

/**
 * The traffic gained is the one value with a look of its own, which sets it off from the two times
 * below it. The values are strings and are shown as they come.
 */
export function SuccessCard({ grant, onGoHome, onViewRecords }: SuccessCardProps) {
  const palette = theme();
  return (
    <Card accessibilityLiveRegion="polite" style={styles.success}>
      <View style={styles.head}>
        <SuccessMark />
        <Text accessibilityRole="header" style={[type.heading, { color: palette.textPrimary }]}>
          兑换成功
        </Text>
      </View>
      <View style={[styles.table, { backgroundColor: palette.primaryLightBg }]}>
        <GrantRow label="获得流量" look={{ color: palette.primary, fontWeight: '800' }} value={grant.grantedGb} />
        <GrantRow label="有效时间" value={grant.validHours} />
        <GrantRow label="到期时间" value={grant.expiresAt} />
      </View>
      <View style={styles.buttons}>
        <MainButton label="回到首页" onPress={onGoHome} style={styles.button} />
        <MainButton label="查看兑换记录" onPress={onViewRecords} style={styles.button} tone="plain" />
      </View>
    </Card>
  );
}

/**
 * The pieces are positioned absolutely, so they take no room and the check mark stays centred.
 * Their `left` is also their key, so a new piece needs a value that no other has.
 */
function SuccessMark() {
  return (
    <View style={styles.mark}>
      {CONFETTI.map(({ left, top, angle, color }) => (
        <View
          key={left}
          style={[styles.confetti, { left, top, backgroundColor: color, transform: [{ rotate: `${angle}deg` }] }]}
        />
      ))}
      <IconImage size={56} source={keloIcons['ui005-success-check']} />
    </View>
  );
}

/**
 * `look` stands last in the style list so that it overrides the usual colour and weight.
 */
function GrantRow({ label, value, look }: { label: string; value: string; look?: TextStyle }) {
  const palette = theme();
  return (
    <View accessible style={styles.row}>
      <Text style={[type.label, { color: palette.textSecondary }]}>{label}</Text>
      <Text style={[styles.value, { color: palette.textPrimary }, look]}>{value}</Text>
    </View>
  );
}

/** For a code whose answer was lost: no failure, and only the records can tell. */
export function UnconfirmedCard({ reason, onViewRecords }: { reason: string; onViewRecords: () => void }) {
  // The colours are those of a warning and the live region is polite, in contrast to
  // FailureNotice. The only button leads to the records, where the member can see whether the code
  // went through.
  const palette = theme();
  return (
    <Card accessibilityLiveRegion="polite" style={styles.success}>
      <View style={styles.unconfirmed}>
        <Icon color={warningColors.ink} name="history" size={24} />
        <View style={styles.words}>
          <Text accessibilityRole="header" style={[type.strong, { color: warningColors.ink }]}>
            兑换结果待确认
          </Text>
          <Text style={[type.label, { color: palette.textSecondary }]}>{reason}</Text>
        </View>
      </View>
      <MainButton label="查看兑换记录" onPress={onViewRecords} tone="plain" />
    </Card>
  );
}

/**
 * Assertive, unlike the two cards: a screen reader may break off its speech for it, since the
 * member has to act on the reason.
 */
export function FailureNotice({ reason }: { reason: string }) {
  const { exposedBadgeBg, dangerDark } = theme();
  return (
    <View
      accessibilityLiveRegion="assertive"
      accessibilityRole="alert"
      accessible
      style={[styles.failure, { backgroundColor: exposedBadgeBg }]}
    >
      <IconImage source={keloIcons['ui005-error-cross']} />
      <View style={styles.words}>
        <Text style={[type.strong, { color: dangerDark }]}>兑换失败</Text>
        <Text style={[type.label, { color: dangerDark }]}>{`失败原因：${reason}`}</Text>
      </View>
    </View>
  );
}

/**
 * Each button starts from at least 45% of the row and grows into the rest. In a row 300 wide, two
 * of 135 and the gap of 12 make 282, so they fit side by side and share the 18 left over.
 */
const styles = StyleSheet.create({
  success: { gap: 12 },
  head: { alignItems: 'center', gap: space.xs },
  mark: { ...MARK, alignItems: 'center', justifyContent: 'center' },
  confetti: { position: 'absolute', width: 9, height: 4, borderRadius: 2 },
  table: { gap: space.sm, paddingHorizontal: 14, paddingVertical: 12, borderRadius: radius.md },
  row: { flexDirection: 'row', alignItems: 'center', gap: space.md },
  value: { ...type.strong, ...steadyDigits, flex: 1, textAlign: 'right' },
  // With large letters the buttons go below each other.
  buttons: { flexDirection: 'row', flexWrap: 'wrap', gap: 12 },
  button: { flexGrow: 1, minWidth: '45%', paddingHorizontal: 12 },
  unconfirmed: { flexDirection: 'row', gap: 12 },
  failure: { flexDirection: 'row', gap: 12, padding: space.md, borderRadius: radius.lg },
  words: { flex: 1, gap: 2 },
});
