/*
 * Maps the state of the update hook to one status line, at most one main button and a few
 * secondary actions. Nothing is stored here: text, percentage and button are derived again on each
 * render, and a press calls the hook, whose next state redraws the screen. With the master switch
 * off, the main button calls the owner's callback instead.
 */
import { StyleSheet, Text, View } from 'react-native';

import { BrandColors, radius, space, type } from '@/components/theme';
import { Card, Icon, IconTile, MainButton, Screen, ScreenBody, TextButton } from '@/components/ui';
import { useReliableUpdate } from '@/hooks/useReliableUpdate';
import { showAlert } from '@/platform/alert';
import { RELIABLE_UPDATE_MASTER_ENABLED } from '@/settings/update';

interface ForceUpdateScreenProps {
  latestVersion?: string;
  signedManifestBase64?: string;
  /**
   * Called by the main button only while the master switch is off. Otherwise the press goes to the
   * hook.
   */
  onUpdate: () => void;
}

/**
 * Downloading and failed are missing because their text depends on the percentage or the error
 * code. Other states without an entry, such as idle, get the general line in statusCopy.
 */
const COPY: Partial<Record<string, string>> = {
  verifying: '正在确认更新内容，请稍候',
  readyToInstall: '更新已准备好，安装前会暂时断开保护连接',
  installing: '正在准备安装',
  awaitingUser: '请按系统提示完成安装',
  permissionRequired: '请先在系统设置中允许安装，再回来继续',
  installedPendingHealth: '安装完成，请重新打开应用',
  cancelled: '下载已取消，你可以随时重试',
};

/**
 * The main button is hidden in these states, so a second start or install cannot be pressed
 * meanwhile. Downloading offers a cancel button in its place.
 */
const WORKING = ['verifying', 'downloading', 'installing', 'awaitingUser'];
/**
 * In these states the main button installs instead of starting a download, also when the member
 * returns after granting the permission.
 */
const INSTALLABLE = ['readyToInstall', 'permissionRequired'];

/**
 * The error code counts only in the failed state: DISK_FULL asks for free space, and any other
 * code, or null, gives the general network advice.
 */
function statusCopy(state: string, percent: number, errorCode: string | null): string {
  if (state === 'downloading') return `正在下载更新 ${percent}%`;
  if (state === 'failed') {
    return errorCode === 'DISK_FULL' ? '存储空间不足，清理空间后再试一次' : '暂时无法完成更新，请检查网络后重试';
  }
  return COPY[state] ?? '我们会先确认更新内容，再开始安装';
}

/** Stands in place of the app while a new version has to be installed. */
export function ForceUpdateScreen({ latestVersion, signedManifestBase64, onUpdate }: ForceUpdateScreenProps) {
  const update = useReliableUpdate(signedManifestBase64);
  const { state } = update;
  // Takes progress as a fraction, so 0.425 gives 43. The text, the accessibility value and the bar
  // width share this number and cannot disagree.
  const percent = Math.round(update.progress * 100);
  // Hides the main button and replaces the status line, but only with the switch on. With it off,
  // a hook that is not enabled does not matter, because the button does not use it.
  const withoutManifest = RELIABLE_UPDATE_MASTER_ENABLED && !update.enabled;

  // There are three outcomes: install for a state in INSTALLABLE, a renewed download after a
  // failure, and a first download for the rest. A cancelled download therefore reads like a first
  // one.
  const main = INSTALLABLE.includes(state)
    ? { label: '安装更新', icon: 'install-mobile' as const, run: update.install }
    : { label: state === 'failed' ? '重新下载' : '立即更新', icon: 'download' as const, run: update.start };

  const offerFallback = async () => {
    const answer = await showAlert('改用浏览器下载？', '将离开应用前往已确认的下载页面，下载后仍需由你手动安装。', [
      { key: 'cancel', label: '取消', style: 'cancel' },
      { key: 'continue', label: '继续' },
    ]);
    // Only an explicit "continue" leaves the app; any other answer keeps the member here. The
    // button for this appears only after a failure and with a verified fallback.
    if (answer === 'continue') await update.openFallback();
  };

  return (
    <Screen>
      <ScreenBody centred contentContainerStyle={styles.page}>
        <Card style={styles.card}>
          <IconTile size={80}>
            <Icon color={BrandColors.primary} name="system-update" size={40} />
          </IconTile>
          <Text accessibilityRole="header" style={styles.title}>
            需要更新
          </Text>
          {latestVersion && <Text style={styles.text}>最新版本：v{latestVersion}</Text>}
          <Text accessibilityLiveRegion="polite" style={styles.text}>
            {withoutManifest ? '暂时无法获取更新，请稍后再试' : statusCopy(state, percent, update.errorCode)}
          </Text>
          {state === 'downloading' && (
            <View accessibilityRole="progressbar" accessibilityValue={{ min: 0, max: 100, now: percent }} style={styles.track}>
              <View style={[styles.bar, { width: `${percent}%` }]} />
            </View>
          )}
          {!withoutManifest && !WORKING.includes(state) && (
            <MainButton
              icon={<Icon color={BrandColors.white} name={main.icon} size={20} />}
              label={main.label}
              onPress={RELIABLE_UPDATE_MASTER_ENABLED ? main.run : onUpdate}
              style={styles.button}
            />
          )}
          {state === 'downloading' && <TextButton label="取消下载" onPress={update.cancel} />}
          {state === 'failed' && update.hasVerifiedFallback && (
            <TextButton label="改用浏览器下载" onPress={offerFallback} />
          )}
        </Card>
      </ScreenBody>
    </Screen>
  );
}

const styles = StyleSheet.create({
  page: { paddingHorizontal: space.lg, paddingTop: space.lg },
  card: { width: '100%', maxWidth: 400, alignSelf: 'center', alignItems: 'center', gap: 12, padding: space.lg },
  title: { ...type.title, color: BrandColors.textPrimary },
  text: { ...type.body, textAlign: 'center', color: BrandColors.textSecondary },
  track: {
    width: '100%',
    height: 8,
    overflow: 'hidden',
    borderRadius: radius.pill,
    backgroundColor: BrandColors.primaryLight,
  },
  bar: { height: '100%', backgroundColor: BrandColors.primary },
  button: { width: '100%', marginTop: space.sm },
});
