/*
 * Draws a card with a heading, a badge and one row for each diagnostic value. The values come in
 * as props and are shown as they are; nothing is fetched, stored or sent here. A single table
 * drives the rows, so icon, label, value and warning stay together.
 */
import { StyleSheet, Text, View } from 'react-native';

import { space, theme, type } from '@/components/theme';
import { Badge, Card, IconImage } from '@/components/ui';
import type { VeltraneFeedbackProps } from '@/utils/dashboard';

import { keloIcons } from '../assets';

/** Tells the member what goes to support beside his own words. */
export function DiagnosticsCard({ deviceId, appVersion, server, status }: VeltraneFeedbackProps['diagnostics']) {
  const palette = theme();
  // The labels double as React keys and must differ from each other. "as const" keeps the icon
  // names as literal types, with which keloIcons can be indexed. The status is compared as exact
  // text: "未连接" turns its value bold and red, any other wording leaves it plain.
  const rows = [
    { icon: 'ui006-device', label: 'Device ID', value: deviceId, isBad: false },
    { icon: 'ui006-app-version', label: 'App Version', value: appVersion, isBad: false },
    { icon: 'ui006-server', label: 'Server', value: server, isBad: false },
    { icon: 'ui006-status', label: 'Status', value: status, isBad: status === '未连接' },
  ] as const;
  return (
    <Card style={styles.card}>
      <View style={styles.head}>
        <View style={styles.titles}>
          <Text accessibilityRole="header" style={[type.strong, { color: palette.textPrimary }]}>
            诊断信息
          </Text>
          <Text style={[type.caption, { color: palette.textMuted }]}>送出时会一并提供给客服</Text>
        </View>
        <Badge label="已包含" />
      </View>
      {rows.map(({ icon, label, value, isBad }) => (
        <View accessible key={label} style={[styles.row, { borderColor: palette.divider }]}>
          <IconImage color={palette.primary} size={20} source={keloIcons[icon]} />
          <Text style={[type.label, { color: palette.textMuted }]}>{label}</Text>
          <Text
            style={[type.label, styles.value, { color: isBad ? palette.danger : palette.textPrimary }, isBad && styles.bad]}
          >
            {value}
          </Text>
        </View>
      ))}
    </Card>
  );
}

/**
 * The value takes the width that icon and label leave, and sits at the right edge.
 */
const styles = StyleSheet.create({
  card: { paddingBottom: space.xs },
  head: { flexDirection: 'row', gap: space.sm, paddingBottom: 12 },
  titles: { flex: 1 },
  row: { minHeight: 42, flexDirection: 'row', alignItems: 'center', gap: 10, borderTopWidth: StyleSheet.hairlineWidth },
  value: { flex: 1, textAlign: 'right' },
  bad: { fontWeight: '700' },
});
