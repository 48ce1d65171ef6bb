/*
 * Renders the update screen with the real hook between it and a mocked installer, so a state given
 * to the installer has to travel the whole way to the text and the buttons. The cases cover
 * wording and action for each state, a missing manifest, and the way out to the browser.
 */
import { act, fireEvent, render, screen } from '@testing-library/react-native';

import * as alert from '@/platform/alert';
import * as openUrl from '@/platform/open-url';
import { type UpdateInstaller } from '@/platform/reliable-update';

import { ForceUpdateScreen } from './ForceUpdateScreen';

jest.mock('@/settings/update', () => ({ RELIABLE_UPDATE_MASTER_ENABLED: true }));
jest.mock('@/platform/alert', () => ({ showAlert: jest.fn() }));
jest.mock('@/platform/open-url', () => ({ openUrl: jest.fn(async () => undefined) }));

/**
 * The factory below reads this object inside a function and not while the module is being mocked,
 * because hoisting runs the factory's registration before this constant is set.
 */
const mockInstaller: jest.Mocked<UpdateInstaller> = {
  getCurrentState: jest.fn(),
  startUpdateDownload: jest.fn<Promise<unknown>, [string]>(async () => undefined),
  installVerifiedUpdate: jest.fn(async () => undefined),
  cancelUpdate: jest.fn(async () => undefined),
};
jest.mock('@/platform/reliable-update', () => ({
  updateInstaller: () => mockInstaller,
  onUpdateInstallerState: () => jest.fn(),
}));

async function show(state: object, manifest: string | undefined = 'signed') {
  mockInstaller.getCurrentState.mockResolvedValue(state);
  render(<ForceUpdateScreen onUpdate={jest.fn()} signedManifestBase64={manifest} />);
  // Lets the promise of getCurrentState settle, so the assertions see the given state and not the
  // one before it.
  await act(async () => undefined);
}

/**
 * The async act also waits for promises started by the press, such as an alert's answer and the
 * opening that follows it.
 */
const press = (label: string) => act(async () => void fireEvent.press(screen.getByText(label)));

// A progress of 0.425 becomes 42.5 and is rounded to 43 percent. The last column names the
// installer method that the offered button has to reach.
it.each([
  [{ state: 'idle' }, '我们会先确认更新内容，再开始安装', '立即更新', 'startUpdateDownload'],
  [{ state: 'downloading', progress: 0.425 }, '正在下载更新 43%', '取消下载', 'cancelUpdate'],
  [{ state: 'permissionRequired' }, '请先在系统设置中允许安装，再回来继续', '安装更新', 'installVerifiedUpdate'],
  [{ state: 'failed', errorCode: 'DISK_FULL' }, '存储空间不足，清理空间后再试一次', '重新下载', 'startUpdateDownload'],
] as const)('in the state %j says "%s" and offers "%s"', async (state, copy, label, order) => {
  await show(state);
  expect(screen.getByText(copy)).toBeVisible();
  await press(label);
  expect(mockInstaller[order]).toHaveBeenCalled();
});

it('has nothing to install without a signed manifest', async () => {
  await show({ state: 'idle' }, '');
  expect(screen.getByText('暂时无法获取更新，请稍后再试')).toBeVisible();
  expect(screen.queryByRole('button')).toBeNull();
});

it('leaves for the browser only over https and only when the member agrees', async () => {
  await show({ state: 'failed', fallbackUrl: 'http://get.test/app' });
  expect(screen.queryByText('改用浏览器下载')).toBeNull();

  await show({ state: 'failed', fallbackUrl: 'https://get.test/app' });
  // The answers are used up in order: the first press is cancelled and must open nothing, the
  // second is confirmed.
  jest.mocked(alert.showAlert).mockResolvedValueOnce('cancel').mockResolvedValueOnce('continue');
  await press('改用浏览器下载');
  expect(openUrl.openUrl).not.toHaveBeenCalled();
  await press('改用浏览器下载');
  expect(openUrl.openUrl).toHaveBeenCalledWith('https://get.test/app');
});
