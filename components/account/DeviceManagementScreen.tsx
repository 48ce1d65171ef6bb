/*
 * Lists the devices of a member's account and lets the member remove one or sign out. The hooks
 * hold the data, and the view gets all of it through props. A removal runs from the chosen
 * `target` through the dialog to `remove` and `removeFrom`, which decides whether the list must be
 * loaded again. Removing the device in hand ends in the same `leave` as the sign-out button.
 */
import { Redirect } from 'expo-router';
import { useState } from 'react';

import KeloScreenBoundary from '@/components/branded/KeloScreenBoundary';
import { LogoutConfirm } from '@/components/dashboard/LogoutConfirm';
import { ToastOverlay } from '@/components/dashboard/ToastOverlay';
import { useAuth } from '@/hooks/useAuth';
import { useGoBack } from '@/hooks/useGoBack';
import { useSingleRun } from '@/hooks/useSingleRun';
import { useToastOverlay } from '@/hooks/useToastOverlay';
import { BRAND_FEATURES } from '@/utils/brand';
import { duringOwnSignOut } from '@/utils/credentials/device-session';
import { isAnswerLost, MEMBER_MAX_DEVICES, removeDevice } from '@/utils/member-api';
import { callWithMemberAuth } from '@/utils/member-auth-retry';

import { type DeviceUiItem } from './device-item';
import { RemovalConfirm } from './RemovalConfirm';
import { useAccountProfile } from './useAccountProfile';
import { useDevices } from './useDevices';
import { VeltraneDeviceManagement } from './VeltraneDeviceManagement';

/**
 * The check has a component of its own, so that where the feature is off none of the hooks below
 * run.
 */
export function DeviceManagementScreen() {
  return BRAND_FEATURES.memberAuthEnabled ? <DeviceManagement /> : <Redirect href="/(app)/dashboard" />;
}

function DeviceManagement() {
  const { signOut } = useAuth();
  const { message, opacity, showToast } = useToastOverlay();
  // `result` is null while there is no answer yet, which the view shows as loading; an answer
  // whose `ok` is false counts as a failed load.
  const { result, devices, load, retry, noteRemoved } = useDevices();
  const profile = useAccountProfile();
  /** The device that was last chosen for removal. */
  const [target, setTarget] = useState<DeviceUiItem | null>(null);
  // Kept apart from `target`, which stays set after the dialog closes, so that its `isCurrent`
  // does not flip on the way out.
  const [isAskingToRemove, setAskingToRemove] = useState(false);
  const [isRemoving, runRemoval] = useSingleRun();
  const [isAskingToLeave, setAskingToLeave] = useState(false);
  const [isLeaving, runSignOut] = useSingleRun();

  // A failed sign-out ends in the toast and does not reject, so `removeFrom` can still close its
  // dialog afterwards, and the sign-out button may drop the promise.
  const leave = () =>
    runSignOut(async () => {
      try {
        await signOut();
      } catch {
        // The session has logged why; the member is still signed in.
        showToast('退出登录失败，请稍后重试', 'error');
      }
    });

  const remove = () =>
    runRemoval(async () => {
      if (!target) return;
      // The service's word that this device is revoked may come before its reply to the removal.
      const isListOld = await (target.isCurrent ? duringOwnSignOut(() => removeFrom(target)) : removeFrom(target));
      if (isListOld) await load();
    });

  /** Resolves to whether the list must be looked at again: another device has left it, or nobody knows. */
  const removeFrom = async ({ authorizationId, isCurrent }: DeviceUiItem): Promise<boolean> => {
    const result = await callWithMemberAuth((token) => removeDevice(token, authorizationId));
    // The dialog stays while this device leaves the account, as the screen goes with it.
    if (result.ok && isCurrent) await leave();
    setAskingToRemove(false);
    // With this device revoked there is no list left to look at. Returning here also keeps the
    // toast of a removal from covering the one that `leave` shows when the sign-out fails.
    if (result.ok && isCurrent) return false;
    // A lost answer is neither a success nor a refusal: the row stays, the toast says that the
    // device may be gone, and the true returned below has the list loaded to find out. A plain
    // refusal returns false, and the list stays as it is.
    const isLost = isAnswerLost(result);
    if (result.ok) {
      noteRemoved(authorizationId);
      showToast('装置已移除。', 'success');
    } else showToast(isLost ? '网络异常，装置可能已移除。' : '移除失败，请稍后重试。', 'error');
    return result.ok || isLost;
  };

  // `useGoBack` is a hook although it stands among the props, so this element must not become
  // conditional. `removingId` asks for `isRemoving` too, because `target` outlives the removal and
  // would mark its row for good.
  return (
    <KeloScreenBoundary label="device-management" resetKeys={[result]}>
      <VeltraneDeviceManagement
        account={profile.account}
        count={devices.length}
        devices={devices}
        email={profile.email}
        isLeaving={isLeaving}
        loadFailed={result?.ok === false}
        loading={result === null}
        maxDevices={MEMBER_MAX_DEVICES}
        onBack={useGoBack('/(app)/dashboard')}
        onLogout={() => setAskingToLeave(true)}
        onRequestRemove={(device) => {
          setTarget(device);
          setAskingToRemove(true);
        }}
        onRetry={() => {
          // One press asks for both the list and the profile; the profile alone can be asked for
          // again through `onRetryProfile`.
          retry();
          void profile.load();
        }}
        onRetryProfile={profile.load}
        profileState={profile.state}
        removingId={isRemoving && target ? target.authorizationId : null}
      />
      <RemovalConfirm
        isCurrent={target?.isCurrent === true}
        isRemoving={isRemoving}
        onCancel={() => setAskingToRemove(false)}
        onConfirm={remove}
        visible={isAskingToRemove}
      />
      <LogoutConfirm
        isLoading={isLeaving}
        onCancel={() => setAskingToLeave(false)}
        onConfirm={() => {
          // Unlike the removal's dialog, this one closes before the work begins, so a failure's
          // toast appears over the page and not behind a question.
          setAskingToLeave(false);
          void leave();
        }}
        visible={isAskingToLeave}
      />
      <ToastOverlay message={message} opacity={opacity} />
    </KeloScreenBoundary>
  );
}
