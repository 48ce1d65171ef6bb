/*
 * Shows the outcome of the network test, one row for each host. The caller owns the test and
 * passes in its items and whether it is running. With no items yet, the card holds a spinner
 * during a test and a hint before one.
 */
import { StyleSheet, Text, View } from 'react-native';

import { space, steadyDigits, theme, type } from '@/components/theme';
import { Card, IconImage, Spinner } from '@/components/ui';
import { NETWORK_TEST_HOSTS } from '@/settings/network-test';
import type { NetworkTestItem } from '@/utils/diagnostics/network-test';

import { keloIcons } from '../assets';

/**
 * Shared by the rows and the waiting space, so the two must change together: with five hosts, the
 * spinner would stand in a space at least 240 high.
 */
const ROW_HEIGHT = 48;

export function SiteList({ items, testing }: { items: readonly NetworkTestItem[]; testing: boolean }) {
  // Results come before the testing flag, so items that are there during a test are shown instead
  // of the spinner. The host is the key and must be unique in the list.
  if (items.length > 0) {
    return (
      <Card style={styles.list}>
        {items.map((item, index) => (
          <SiteRow isLast={index === items.length - 1} item={item} key={item.host} />
        ))}
      </Card>
    );
  }
  return (
    <Card style={styles.list}>
      {testing ? (
        <View style={styles.waiting}>
          <Spinner size="large" />
        </View>
      ) : (
        <Text style={[type.label, styles.hint, { color: theme().textMuted }]}>点击「重新检测」开始网络体检</Text>
      )}
    </Card>
  );
}

/**
 * Joins the parts that are known: 200, '12KB' and 85 give "200 · 12KB · 85ms", and with none of
 * them a dash is left. Code and latency are compared with null and turned into text first, so a 0
 * is not dropped by the filter.
 */
function detailOf({ code, size, latencyMs }: NetworkTestItem): string {
  return [code !== null && String(code), size, latencyMs !== null && `${latencyMs}ms`].filter(Boolean).join(' · ') || '—';
}

function SiteRow({ item, isLast }: { item: NetworkTestItem; isLast: boolean }) {
  const palette = theme();
  // The row is read out as one element, so the verdict is heard together with its host. The
  // failure mark is 18 wide with a margin of 1 all round, which matches the 20 of the other icon
  // and keeps the hosts aligned; its cross does not scale with the text, as the circle is fixed.
  return (
    <View accessible style={[styles.row, !isLast && styles.parted, { borderColor: palette.divider }]} testID="networkTest.row">
      {item.ok ? (
        <IconImage size={20} source={keloIcons['ui009-check-ok']} />
      ) : (
        <View aria-hidden style={[styles.failed, { backgroundColor: palette.danger }]}>
          <Text allowFontScaling={false} style={[styles.cross, { color: palette.white }]}>
            ✕
          </Text>
        </View>
      )}
      <Text style={[type.label, styles.host, { color: palette.textPrimary }]}>{item.host}</Text>
      <View style={styles.outcome}>
        <Text style={[type.label, styles.verdict, { color: item.ok ? palette.primaryDark : palette.danger }]}>
          {item.ok ? '正常' : '异常'}
        </Text>
        <Text style={[styles.detail, steadyDigits, { color: palette.textMuted }]}>{detailOf(item)}</Text>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  list: { paddingHorizontal: 10, paddingVertical: space.xs },
  // The room of the rows is kept, so that the controls below stay where they are when the results come.
  waiting: { minHeight: NETWORK_TEST_HOSTS.length * ROW_HEIGHT, justifyContent: 'center' },
  hint: { paddingVertical: space.lg, textAlign: 'center' },
  row: { minHeight: ROW_HEIGHT, flexDirection: 'row', alignItems: 'center', gap: 6, paddingVertical: space.xs },
  parted: { borderBottomWidth: StyleSheet.hairlineWidth },
  failed: { width: 18, height: 18, margin: 1, borderRadius: 9, alignItems: 'center', justifyContent: 'center' },
  cross: { fontSize: 11, lineHeight: 14, fontWeight: '700' },
  // A long address wraps within its column, also in a browser.
  host: { flex: 1, minWidth: 0 },
  outcome: { maxWidth: '50%', alignItems: 'flex-end' },
  verdict: { fontWeight: '700' },
  detail: { fontSize: 11, lineHeight: 15, letterSpacing: -0.3, textAlign: 'right' },
});
