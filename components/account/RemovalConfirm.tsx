/*
 * Asks before a device is removed from the account, with a title and message that depend on
 * whether it is the device in hand. While the removal runs, the cancel button is disabled and a
 * dismissal is ignored, so the dialog stays until its owner turns `visible` off.
 */
import { BrandedConfirmModal } from '@/components/ui';

interface RemovalConfirmProps {
  visible: boolean;
  /** It is about this very device. */
  isCurrent: boolean;
  isRemoving: boolean;
  onConfirm: () => void;
  onCancel: () => void;
}

export function RemovalConfirm({ visible, isCurrent, isRemoving, onConfirm, onCancel }: RemovalConfirmProps) {
  return (
    <BrandedConfirmModal
      actions={[
        { key: 'cancel', label: '取消', disabled: isRemoving, onPress: onCancel },
        { key: 'remove', label: '确认移除', variant: 'danger', loading: isRemoving, onPress: onConfirm },
      ]}
      dismissOnBackdrop
      message={isCurrent ? '移除后，当前装置将退出此账号，并释放一个授权名额。' : '移除后，该装置将不再占用账号授权名额。'}
      onDismiss={() => {
        if (!isRemoving) onCancel();
      }}
      title={isCurrent ? '移除当前装置？' : '确认移除装置？'}
      visible={visible}
    />
  );
}
