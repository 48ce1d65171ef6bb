/*
 * Asks the member to update in a dialog with two buttons, whose title and message depend on
 * whether the update is forced. It keeps no state: the caller decides when it shows and handles
 * both answers, and postponing stays on offer when forced.
 */
import { BrandedConfirmModal } from '@/components/ui';

interface UpdatePromptProps {
  visible: boolean;
  /** This version is no longer supported. The member may still postpone the update. */
  forced?: boolean;
  latestVersion?: string;
  onDismiss: () => void;
  onUpdate: () => void;
}

/**
 * The forced text wins even if a version is known. Otherwise '2.0.0' gives "最新版本：v2.0.0", and an
 * absent or empty version gives the general advice.
 */
function messageFor(forced: boolean, latestVersion: string | undefined): string {
  if (forced) return '当前版本已停止支持，部分功能可能无法使用，请尽快更新。';
  return latestVersion ? `最新版本：v${latestVersion}` : '建議更新至最新版本。';
}

export function UpdatePrompt({ visible, forced = false, latestVersion, onDismiss, onUpdate }: UpdatePromptProps) {
  return (
    <BrandedConfirmModal
      actions={[
        { key: 'dismiss', label: '稍後提醒', variant: 'secondary', onPress: onDismiss },
        { key: 'update', label: '立即更新', variant: 'primary', onPress: onUpdate },
      ]}
      iconName="system-update"
      message={messageFor(forced, latestVersion)}
      title={forced ? '请更新版本' : '有新版本'}
      visible={visible}
    />
  );
}
