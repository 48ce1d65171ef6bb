/*
 * Draws the result of a network check: a summary, the list of sites, a button for another run and
 * an entry to further tools. The tests themselves are run by the caller, which passes in the
 * counts, the items and the testing flag; the page reports presses back and keeps no state. Result
 * picks one of four summaries, and the same testing flag drives the list, the summary and the
 * button.
 */
import { type ReactNode } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { minTouch, radius, space, steadyDigits, theme, type } from '@/components/theme';
import { Card, Header, IconImage, IconTile, LiveArea, PressableCard, Screen, ScreenBody, Spinner, Touchable } from '@/components/ui';
import { useHardwareBack } from '@/hooks/useHardwareBack';
import { appVersion } from '@/utils/brand';
import type { VeltraneNetworkTestProps } from '@/utils/dashboard';

import { keloIcons } from './assets';
import { SiteList } from './network-test/SiteList';

/** Shows which of the tested sites answer, and leads on to the deeper tests. */
export default function VeltraneNetworkTest(props: VeltraneNetworkTestProps & { protocolTestSlot?: ReactNode }) {
  // The default turns a missing testing into false for the list and the button. Result gets the
  // props as they came and treats undefined as false by itself.
  const { items, testing = false, onRetest, onBack, onOpenDiagnostics, protocolTestSlot } = props;
  const palette = theme();
  useHardwareBack(onBack);
  // The summary sits in a live area so that a screen reader can speak a new result without the
  // user moving to it. The version stands outside the scrolled body and so stays at the foot.
  // Without a protocolTestSlot its wrapper is left out too, so no empty gap arises in the column.
  return (
    <Screen>
      <Header
        backIcon={<IconImage color={palette.textPrimary} source={keloIcons['ui009-back']} />}
        onBack={onBack}
        title="网络检测"
      />
      <ScreenBody contentContainerStyle={styles.content}>
        <Card style={styles.row}>
          <IconTile size={60}>
            <IconImage size={32} source={keloIcons['ui009-network-health']} />
          </IconTile>
          <View style={styles.texts}>
            <Text accessibilityRole="header" style={[type.strong, { color: palette.textPrimary }]}>
              网络体检结果
            </Text>
            <LiveArea style={styles.result}>
              <Result {...props} />
            </LiveArea>
            <Text style={[type.caption, steadyDigits, { color: palette.textMuted }]}>
              {`最近检测时间\u3000${props.lastCheckedAt}`}
            </Text>
          </View>
        </Card>
        <SiteList items={items} testing={testing} />
        <RetestButton onPress={onRetest} testing={testing} />
        <ToolCard onPress={onOpenDiagnostics} />
        {protocolTestSlot && <View testID="veltrane.networktest.protocolTestSlot">{protocolTestSlot}</View>}
      </ScreenBody>
      <Text style={[type.caption, styles.version, { color: palette.textMuted }]}>{`版本 ${appVersion()}`}</Text>
    </Screen>
  );
}

function Result({ offline, testing, passCount, totalCount }: VeltraneNetworkTestProps) {
  const palette = theme();
  // Being offline comes first, so counts from an earlier run are not shown as if they still held.
  if (offline) return <Text style={[type.title, { color: palette.danger }]}>设备无网络</Text>;
  // A total of 0 means that there is nothing to count yet, and "0/0" would say little. During a
  // later run the total may still be above 0, and then the counts stay in view instead of the text
  // for testing.
  if (totalCount === 0) {
    return <Text style={[type.heading, { color: palette.textMuted }]}>{testing ? '检测中…' : '尚未检测'}</Text>;
  }
  // The view is one accessible element, so that a screen reader reads both texts together:
  // passCount 3 and totalCount 5 give "3/5 可连通".
  return (
    <View accessible style={styles.count}>
      <Text style={[type.display, steadyDigits, { color: palette.primary }]}>{`${passCount}/${totalCount}`}</Text>
      <Text style={[type.strong, { color: palette.primary }]}> 可连通</Text>
    </View>
  );
}

function RetestButton({ testing, onPress }: { testing: boolean; onPress: () => void }) {
  const palette = theme();
  // Disabled while a run is under way, so a second press cannot ask for another. The accessible
  // name stays the same when the visible text changes; the busy state tells a screen reader about
  // the run.
  return (
    <Touchable
      accessibilityLabel="重新测试"
      accessibilityState={{ busy: testing }}
      disabled={testing}
      onPress={onPress}
      style={[styles.retest, { backgroundColor: palette.card, borderColor: palette.connectedBorder }, testing && styles.dim]}
    >
      {testing ? <Spinner /> : <IconImage color={palette.primary} size={20} source={keloIcons['ui009-retest']} />}
      <Text style={[type.strong, { color: palette.primary }]}>{testing ? '测试中…' : '重新测试'}</Text>
    </Touchable>
  );
}

function ToolCard({ onPress }: { onPress: (() => void) | undefined }) {
  const palette = theme();
  // Without onPress the card stays visible but disabled. Its label joins the two texts inside, so
  // a change to either must be made in the label as well.
  return (
    <PressableCard accessibilityLabel="诊断工具，网络诊断与高级检测" disabled={!onPress} onPress={onPress} style={styles.row}>
      <IconTile>
        <IconImage size={22} source={keloIcons['ui009-tools']} />
      </IconTile>
      <View style={styles.texts}>
        <Text style={[type.strong, { color: palette.textPrimary }]}>诊断工具</Text>
        <Text style={[type.label, { color: palette.textMuted }]}>网络诊断与高级检测</Text>
      </View>
      <IconImage color={palette.iconDisabled} size={18} source={keloIcons['ui009-chevron-right']} />
    </PressableCard>
  );
}

/**
 * The result keeps at least the height of its largest text style, so the card does not change
 * height when a smaller message gives way to the counts. The 'baseline' in count lines up the
 * large numbers with the smaller words beside them.
 */
const styles = StyleSheet.create({
  content: { gap: 12, paddingBottom: space.md },
  row: { flexDirection: 'row', alignItems: 'center', gap: 14, paddingVertical: 14 },
  texts: { flex: 1 },
  result: { minHeight: type.display.lineHeight, justifyContent: 'center' },
  count: { flexDirection: 'row', alignItems: 'baseline' },
  retest: {
    minWidth: 148,
    minHeight: minTouch - 4,
    alignSelf: 'center',
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: space.sm,
    paddingHorizontal: space.lg,
    borderRadius: radius.pill,
    borderWidth: 1,
  },
  dim: { opacity: 0.7 },
  version: { paddingVertical: space.sm, textAlign: 'center' },
});
