/*
 * Asks for confirmation before a sign-out and holds no state of its own: the parent decides when
 * it shows and what either button does.
 */
import { BrandedConfirmModal } from '@/components/ui';

interface LogoutConfirmProps {
  visible: boolean;
  /** The sign-out is running. */
  isLoading: boolean;
  onConfirm: () => void;
  onCancel: () => void;
}

/**
 * While the sign-out runs, cancel is disabled and the other button gets the loading flag, so the
 * cancel button can't drop the dialog halfway.
 */
export function LogoutConfirm({ visible, isLoading, onConfirm, onCancel }: LogoutConfirmProps) {
  return (
    <BrandedConfirmModal
      actions={[
        { key: 'cancel', label: '取消', variant: 'secondary', disabled: isLoading, testID: 'logout.cancel', onPress: onCancel },
        { key: 'logout', label: '退出登录', variant: 'danger', loading: isLoading, testID: 'logout.confirm', onPress: onConfirm },
      ]}
      iconName="logout"
      message="退出后需要重新输入账号密码"
      title="确认退出登录"
      visible={visible}
    />
  );
}
