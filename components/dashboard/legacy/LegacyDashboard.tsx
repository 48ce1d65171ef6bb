/*
 * Lays out the whole page from one `view` object, handing each section its slice of it, so nearly
 * every decision about content is made before it gets here. The state kept here is whether the
 * settings dialog is open and which tab it shows. The sections scroll inside `ScreenBody`, while
 * the bottom bar sits beside it and stays put. The dialogs are mounted after the screen. One toast
 * is shared by the page and two of those dialogs, and the code works out which of the three places
 * may draw it.
 */
import { type ComponentProps, useCallback, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';

import { ActionButton, LogoutConfirm, NodeList, ToastOverlay, TrafficStats } from '@/components/dashboard';
import { column, space, theme, type } from '@/components/theme';
import { Screen, ScreenBody, useInsets } from '@/components/ui';
import { versionLabel } from '@/utils/brand';
import type { LegacyView } from '@/utils/dashboard/legacy/view';

import { SwitchButton } from './ActionButton';
import { Banners } from './Banners';
import { BrandHeader } from './BrandHeader';
import { KickDeviceModal } from './dialogs/KickDeviceModal';
import { UpgradeForm } from './dialogs/UpgradeForm';
import { KeloFreeTrafficSection } from './KeloFreeTrafficSection';
import { Notice } from './Notice';
import { SettingsModal, type SettingsTab } from './settings/SettingsModal';

interface LegacyDashboardProps {
  view: LegacyView;
  toast: ComponentProps<typeof ToastOverlay>;
}

/** The dashboard of every brand without member sign-in: one page that scrolls, and one button below it. */
export function LegacyDashboard({ view, toast }: LegacyDashboardProps) {
  // `switchButton` stands for a chosen but not yet applied node. It drives both the candidate
  // notice and the button in the bar, and the notice gives way to the switching one while
  // `isSwitchingNode` is true.
  const { isSwitchingNode, switchButton, kickModal, upgradeForm } = view;
  const [settingsModalVisible, setSettingsModalVisible] = useState(false);
  const [settingsTab, setSettingsTab] = useState<SettingsTab>('general');
  // The tab lives here and closing only clears the visible flag, so without this reset the dialog
  // would reopen on the tab last used.
  const openSettings = useCallback(() => {
    setSettingsTab('general');
    setSettingsModalVisible(true);
  }, []);

  const { bgConnectedStart, bgConnectedEnd, bgStart, bgEnd } = theme();
  // A dialog covers the page, and the failures of a kick and of the quick sign-in come while theirs is open.
  const frontPlace = kickModal.visible ? 'kick' : settingsModalVisible ? 'settings' : 'page';
  // Only errors follow the user into a dialog. With the kick dialog open, an error gives 'kick',
  // while any other message gives 'page' and is drawn beneath the dialog.
  const toastPlace = toast.message?.type === 'error' ? frontPlace : 'page';
  // Gives false for every place but the chosen one, and React renders false as nothing, so the
  // overlay is mounted once at most.
  const toastAt = (place: typeof toastPlace) => place === toastPlace && <ToastOverlay {...toast} />;
  return (
    <View style={styles.screen}>
      <Screen
        background={view.isConnected ? [bgConnectedStart, bgConnectedEnd] : [bgStart, bgEnd]}
        edges={['top', 'left', 'right']}
      >
        <ScreenBody contentContainerStyle={styles.content} testID="dashboard.screen">
          <BrandHeader {...view.header} onOpenSettings={openSettings} />
          <Banners {...view.banners} />
          <TrafficStats {...view.summary} />
          <KeloFreeTrafficSection freeTraffic={view.freeTraffic} />
          {isSwitchingNode && (
            <Notice
              icon="swap-horiz"
              testID="dashboard.switchNode.switchingNotice"
              text="切換節點中，VPN 會短暫斷線，請稍候..."
              tone="warning"
            />
          )}
          <NodeList {...view.nodeList} />
          {switchButton && !isSwitchingNode && (
            <Notice
              icon="info-outline"
              testID="dashboard.switchNode.pendingNotice"
              text={`候選節點：${switchButton.name}。按下方「切換節點」後才會短暫斷線並重新連線。`}
              tone="info"
            />
          )}
        </ScreenBody>
        <BottomBar actionButton={view.actionButton} switchButton={switchButton} />
      </Screen>
      {toastAt('page')}
      <KickDeviceModal {...kickModal} toast={toastAt('kick')} />
      <SettingsModal
        onChangeTab={setSettingsTab}
        onClose={() => setSettingsModalVisible(false)}
        settings={view.settings}
        tab={settingsTab}
        toast={toastAt('settings')}
        visible={settingsModalVisible}
      />
      <LogoutConfirm {...view.logoutConfirm} />
      {upgradeForm && <UpgradeForm {...upgradeForm} />}
    </View>
  );
}

/**
 * A pending switch takes the place of the usual action button; the two are never shown together.
 */
function BottomBar({ switchButton, actionButton }: Pick<LegacyView, 'switchButton' | 'actionButton'>) {
  const { card, cardBorder, textMuted } = theme();
  // The screen above leaves 'bottom' out of its `edges`, so the bar adds that inset itself and its
  // own background reaches down to the edge of the display.
  const paddingBottom = useInsets().bottom + space.sm;
  return (
    <View style={[styles.bar, { paddingBottom, backgroundColor: card, borderColor: cardBorder }]}>
      <View style={styles.barContent}>
        {switchButton ? <SwitchButton {...switchButton} /> : <ActionButton {...actionButton} />}
        <Text style={[styles.version, { color: textMuted }]} testID="dashboard.version">
          版本 {versionLabel()}
        </Text>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1 },
  content: { gap: 12, paddingBottom: space.md },
  bar: { borderTopWidth: 1, paddingTop: 12 },
  barContent: { ...column, gap: space.sm, paddingHorizontal: space.md },
  version: { ...type.caption, fontSize: 11, lineHeight: 15, textAlign: 'center' },
});
