/*
 * Draws the page of redeemed codes: the free traffic that is left, a button to enter another code,
 * and the records. Everything arrives ready for display, and the page holds no state. The traffic
 * card and the button do not depend on how the loading goes, so they stay in place while the list
 * shows a spinner, an error or nothing.
 */
import { StyleSheet, Text, View } from 'react-native';

import { keloAssets, keloIcons } from '@/components/branded/assets';
import { StateCard } from '@/components/commerce/widgets';
import { space, steadyDigits, theme, type } from '@/components/theme';
import { Badge, Card, Header, IconImage, MainButton, Screen, ScreenBody, Spinner } from '@/components/ui';
import type { RedeemRecordsView } from '@/utils/commerce/redeem-screens';

import { RecordCard } from './RecordCard';

interface RedeemRecordsProps extends RedeemRecordsView {
  onInput: () => void;
  onBack: () => void;
  onRetry?: () => void;
}

/**
 * Both parts get all the props and pick out what they need, so a new field of the view reaches
 * them without a change here.
 */
export function VeltraneRedeemRecords(props: RedeemRecordsProps) {
  const palette = theme();
  return (
    <Screen>
      <Header backIcon={<IconImage source={keloIcons['ui003-back']} />} onBack={props.onBack} title="领取记录" />
      <ScreenBody contentContainerStyle={styles.column}>
        <FreeTrafficCard {...props} />
        <MainButton
          icon={<IconImage color={palette.white} size={20} source={keloIcons['ui004-input-code']} />}
          label="输入序号"
          onPress={props.onInput}
        />
        <Text accessibilityRole="header" style={[type.strong, styles.section, { color: palette.textSecondary }]}>
          领取记录
        </Text>
        <RecordList {...props} />
      </ScreenBody>
    </Screen>
  );
}

/**
 * `quotaActive` has three values. True gives the brand's colour and 有效中, false gives muted ink and
 * 已用完, and null gives muted ink without a badge, as neither word would be true. The explicit test
 * against null is needed, because a plain truth test would drop the badge for false too.
 */
function FreeTrafficCard({ quotaValue, quotaUnit, quotaActive }: RedeemRecordsView) {
  const palette = theme();
  const ink = { color: quotaActive ? palette.primary : palette.textMuted };
  // The unit is nested in the text of the value so that both share a baseline and wrap as one. Its
  // leading space is part of the string: "5" and "GB" read as "5 GB".
  return (
    <Card accessible style={styles.traffic} testID="redeem.freeTraffic">
      <View style={styles.figures}>
        <Text style={[type.label, { color: palette.textSecondary }]}>当前免费流量</Text>
        <View style={styles.amount}>
          <Text style={[styles.value, ink]}>
            {quotaValue}
            <Text style={styles.unit}>{` ${quotaUnit}`}</Text>
          </Text>
          {quotaActive !== null && <Badge label={quotaActive ? '有效中' : '已用完'} tone={quotaActive ? 'brand' : 'quiet'} />}
        </View>
      </View>
      <IconImage size={64} source={keloAssets.homeStar} />
    </Card>
  );
}

/**
 * The order of the checks matters. An empty list means "no records" only after loading has ended
 * without a failure; tested first, it would claim that while the answer is still on its way.
 * Loading also wins over an earlier failure, so a retry shows the spinner.
 */
function RecordList({ loading, loadFailed, records, onRetry }: RedeemRecordsProps) {
  if (loading) {
    return (
      <View style={styles.waiting}>
        <Spinner size="large" />
      </View>
    );
  }
  if (loadFailed) return <StateCard icon="cloud-off" onRetry={onRetry} retryLabel="重试" title="加载失败，请检查网络后重试" />;
  if (records.length === 0) return <StateCard icon="card-giftcard" title="暂无领取记录，输入序号即可领取" />;
  // A code may have been redeemed more than once, so only its place tells a record from another.
  return records.map((record, place) => <RecordCard key={place} record={record} />);
}

/**
 * The waiting area has a fixed minimum height, which gives the spinner room to stand centred below
 * the heading.
 */
const styles = StyleSheet.create({
  column: { gap: 12 },
  traffic: { flexDirection: 'row', alignItems: 'center', gap: space.sm, padding: 20 },
  figures: { flex: 1, gap: space.xs },
  amount: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', columnGap: 12 },
  value: { ...type.display, ...steadyDigits, fontSize: 36, lineHeight: 46 },
  unit: { fontSize: type.heading.fontSize, fontWeight: type.heading.fontWeight },
  section: { marginTop: space.sm, marginLeft: space.xs },
  waiting: { minHeight: 220, justifyContent: 'center' },
});
