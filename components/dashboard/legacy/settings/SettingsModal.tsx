import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, Switch, Text, View } from 'react-native';

import { DiagnosticsPanel, IsolatedProtocolTestPanel } from '@/components/dashboard';
import { BrandColors, radius, shadows, space, type } from '@/components/theme';
import { Icon, MainButton, Spinner, TextButton } from '@/components/ui';
import { useSingleRun } from '@/hooks/useSingleRun';
import type { SettingsView } from '@/utils/dashboard/legacy/view';

import { Dialog } from '../dialogs/Dialog';
import { Membership } from './Membership';
import { SettingsRow } from './SettingsRow';

const TABS = [
  { name: 'general', label: '一般', spoken: '一般設定分頁' },
  { name: 'network', label: '網路工具', spoken: '網路工具分頁' },
] as const;

/** A browser's switch asks for the colour of its "on" position apart. */
const THUMB = { thumbColor: BrandColors.white, activeThumbColor: BrandColors.white };

export type SettingsTab = (typeof TABS)[number]['name'];

interface SettingsModalProps {
  visible: boolean;
  tab: SettingsTab;
  settings: SettingsView;
  toast: ReactNode;
  onChangeTab: (tab: SettingsTab) => void;
  onClose: () => void;
}

export function SettingsModal({ visible, tab, settings, toast, onChangeTab, onClose }: SettingsModalProps) {
  // Kept here, as the switching goes on when the dialog is closed.
  const [quickLoginBusy, runAlone] = useSingleRun();
  const { quickLogin, onLogout } = settings;
  const chevron = <Icon color={BrandColors.iconDisabled} name="chevron-right" size={22} />;
  const leaveFor = (next: () => void) => () => {
    onClose();
    next();
  };
  return (
    <Dialog
      footer={<MainButton label="關閉" onPress={onClose} tone="plain" />}
      label="設定"
      onBack={onClose}
      onPressOutside={onClose}
      style={styles.card}
      toast={toast}
      visible={visible}
    >
      <Text accessibilityRole="header" style={styles.title}>
        設定
      </Text>
      <Tabs onChangeTab={onChangeTab} tab={tab} />
      <ScrollView key={tab} contentContainerStyle={styles.body}>
        {tab === 'general' ? (
          <>
            <Membership {...settings.membership} />
            {quickLogin && (
              <QuickLoginRow
                enabled={quickLogin.enabled}
                isBusy={quickLoginBusy}
                onToggle={(enabled) => void runAlone(() => quickLogin.onToggle(enabled))}
              />
            )}
            <SettingsRow
              description="避免手機品牌殺背景中斷 VPN"
              end={chevron}
              icon="all-inclusive"
              onPress={leaveFor(settings.onOpenGuide)}
              testID="dashboard.settings.alwaysOnVpn"
              title="永久連線設定"
            />
            <SettingsRow
              description="查看連線診斷與應用日誌"
              end={chevron}
              icon="article"
              onPress={leaveFor(settings.onOpenLogs)}
              testID="dashboard.settings.logs"
              title="日誌"
            />
            {onLogout && (
              <SettingsRow
                icon="logout"
                isDanger
                onPress={leaveFor(onLogout)}
                testID="dashboard.settings.logout"
                title="登出"
              />
            )}
          </>
        ) : (
          <View style={styles.tools} testID="dashboard.settings.networkTools">
            <DiagnosticsPanel nodeId={settings.diagnosedNodeId} />
            <IsolatedProtocolTestPanel {...settings.protocolTest} />
          </View>
        )}
      </ScrollView>
    </Dialog>
  );
}

function Tabs({ tab, onChangeTab }: Pick<SettingsModalProps, 'tab' | 'onChangeTab'>) {
  return (
    <View accessibilityRole="tablist" style={styles.tabs}>
      {TABS.map(({ name, label, spoken }) => (
        <TextButton
          key={name}
          accessibilityLabel={spoken}
          accessibilityRole="tab"
          accessibilityState={{ selected: name === tab }}
          color={name === tab ? BrandColors.primary : BrandColors.textSecondary}
          hitSlop={3}
          label={label}
          onPress={() => onChangeTab(name)}
          style={[styles.tab, name === tab && styles.selectedTab]}
          testID={`dashboard.settings.tab.${name}`}
        />
      ))}
    </View>
  );
}

interface QuickLoginRowProps {
  enabled: boolean;
  isBusy: boolean;
  onToggle: (enabled: boolean) => void;
}

function QuickLoginRow({ enabled, isBusy, onToggle }: QuickLoginRowProps) {
  const end = isBusy ? (
    <Spinner testID="settings.quickLogin.loading" />
  ) : (
    <Switch
      {...THUMB}
      accessibilityLabel="快速登入"
      onValueChange={onToggle}
      testID="settings.quickLogin.toggle"
      trackColor={{ false: BrandColors.radioInactive, true: BrandColors.selectedBorder }}
      value={enabled}
    />
  );
  return (
    <SettingsRow
      description="使用 Face ID / 指紋辨識"
      end={end}
      icon="fingerprint"
      testID="settings.quickLogin.row"
      title="快速登入"
    />
  );
}

const styles = StyleSheet.create({
  // One height for both tabs, so that they stay under the finger.
  card: { height: 568 },
  title: { ...type.heading, paddingTop: space.md, textAlign: 'center', color: BrandColors.textPrimary },
  tabs: {
    flexDirection: 'row',
    margin: space.md,
    marginTop: 12,
    marginBottom: space.xs,
    padding: 3,
    borderRadius: radius.md,
    backgroundColor: BrandColors.overlayLight,
  },
  tab: { flex: 1, minHeight: 38, borderRadius: radius.md - 3 },
  selectedTab: { backgroundColor: BrandColors.card, ...shadows.card },
  body: { paddingHorizontal: space.md, paddingVertical: space.sm },
  tools: { gap: 12 },
});
