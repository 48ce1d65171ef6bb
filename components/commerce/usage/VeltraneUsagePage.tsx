/*
 * Shows how much traffic the account has used in its period, as a card of figures with warnings
 * and a reset button below. The page frame with its back button is always there; the body picks
 * between loading, error, no quota and the figures. It keeps no state, and which rows, warnings
 * and labels appear is decided by the usage view it is given.
 */
import { StyleSheet, Text, View } from 'react-native';

import { CommercePage, LoadingState, StateCard } from '@/components/commerce/widgets';
import { radius, space, steadyDigits, theme, type } from '@/components/theme';
import { Card, Icon, MainButton } from '@/components/ui';
import type { UsageRow, UsageView } from '@/utils/commerce/usage';

interface UsagePageProps extends UsageView {
  onBack: () => void;
  onReset: () => void;
  onRetry: () => void;
}

export function VeltraneUsagePage(props: UsagePageProps) {
  return (
    <CommercePage onBack={props.onBack} title="流量记录">
      <UsageBody {...props} />
    </CommercePage>
  );
}

/**
 * State is settled before kind, so a failed read is never shown as an account without quota.
 */
function UsageBody({ state, kind, rows, exhausted, resetLabel, onReset, onRetry }: UsagePageProps) {
  if (state === 'loading') return <LoadingState text="正在读取流量…" />;
  if (state === 'error') {
    return <StateCard onRetry={onRetry} text="读取失败不代表流量已用完，请重新读取。" title="流量读取失败" />;
  }
  // Returns before the figures, so neither the warnings nor the reset button can appear for this
  // kind.
  if (kind === 'none') {
    return <StateCard icon="data-usage" text="兑换的流量请在首页「记录」查看。" title="当前账号没有每期流量额度" />;
  }
  // The parts below the card are independent: an expired plan with its traffic used up shows both
  // warnings. A null resetLabel means there is no reset to offer, and the footnote belongs to a
  // running period alone.
  return (
    <>
      <Card style={styles.card}>
        {rows.map((row, place) => (
          <Figure isFirst={place === 0} key={row.key} row={row} />
        ))}
      </Card>
      {kind === 'expired' && <AlertLine text="套餐已到期" />}
      {exhausted && <AlertLine text="本期流量已用完" />}
      {resetLabel !== null && <MainButton label={resetLabel} onPress={onReset} />}
      {kind === 'period' && (
        <Text style={[styles.footnote, { color: theme().textMuted }]}>所有套餐共用额度 · 剩余流量不累积</Text>
      )}
    </>
  );
}

/**
 * Here key is a field of the row's data, not React's key, which a component cannot read. It must
 * differ between rows, as it serves as list key and test id. Label and value are read out as one,
 * and a long value shrinks to fit its line.
 */
function Figure({ row: { key, label, value, big, danger }, isFirst }: { row: UsageRow; isFirst: boolean }) {
  const palette = theme();
  // The line is drawn above a row, so the first has none and the card does not open with a stray
  // rule.
  const divider = !isFirst && { borderTopWidth: 1, borderTopColor: palette.divider };
  return (
    <View accessible style={[styles.row, divider]} testID={`usage.${key}`}>
      <Text style={[type.label, { color: palette.textMuted }]}>{label}</Text>
      <Text
        adjustsFontSizeToFit
        numberOfLines={1}
        style={[big ? type.display : type.strong, steadyDigits, { color: danger ? palette.danger : palette.textPrimary }]}
      >
        {value}
      </Text>
    </View>
  );
}

function AlertLine({ text }: { text: string }) {
  const { exposedBadgeBg, danger, dangerDark } = theme();
  return (
    <View accessibilityRole="alert" accessible style={[styles.alert, { backgroundColor: exposedBadgeBg }]}>
      <Icon color={danger} name="error-outline" size={18} />
      <Text style={[type.strong, styles.alertText, { color: dangerDark }]}>{text}</Text>
    </View>
  );
}

const styles = StyleSheet.create({
  card: { paddingVertical: space.xs },
  row: { gap: 2, paddingVertical: 12 },
  alert: { flexDirection: 'row', alignItems: 'center', gap: space.sm, padding: 12, borderRadius: radius.md },
  alertText: { flex: 1 },
  footnote: { ...type.caption, textAlign: 'center' },
});
