/*
 * Checks the guide from outside, through its buttons, texts and stored mark: which phones get the
 * third step, what happens when a settings page does not open, and where leaving leads. The
 * settings launchers are mocked, while the router and the brand lookup run for real.
 */
import { router } from 'expo-router';
import { act, fireEvent, renderRouter, screen } from 'expo-router/testing-library';

import { openAppSettings, openSettings } from '@/platform/settings-intent';
import { facts, resetFacts } from '@/tests/platform/app-info';
import { stored } from '@/tests/platform/key-value';

import { AlwaysOnVpnGuideScreen } from './AlwaysOnVpnGuideScreen';

jest.mock('@/platform/settings-intent', () => ({ openSettings: jest.fn(), openAppSettings: jest.fn() }));
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const launch = jest.mocked(openSettings);
const openAppPage = jest.mocked(openAppSettings);
const pass = (ms = 0) => act(() => jest.advanceTimersByTimeAsync(ms));

/**
 * The group name in parentheses is no part of the address, so '(app)/dashboard' is reached as
 * /dashboard. The blank screens merely give navigation somewhere to land.
 */
function open(initialUrl = '/guide') {
  const blank = () => null;
  return renderRouter({ guide: AlwaysOnVpnGuideScreen, '(app)/dashboard': blank, elsewhere: blank }, { initialUrl });
}

async function press(name: string): Promise<void> {
  fireEvent.press(screen.getByTestId(`alwaysOnVpnGuide.${name}`));
  await pass();
}

// The reset also drops one-time answers left over from an earlier test. The app's own page fails
// by default, so the fallback is tried under the worst case too.
beforeEach(() => {
  launch.mockReset();
  openAppPage.mockReset().mockRejectedValue(new Error('no such page either'));
  resetFacts();
});

// The brand decides and the maker merely fills in for a missing one: a samsung made by vivo gets
// no third step, while a null brand made by vivo does.
it.each([
  ['Xiaomi', 'Test', '第 3 步（Xiaomi 手机建议加做）'],
  ['HONOR Magic', 'Test', '第 3 步（HONOR Magic 手机建议加做）'],
  [null, 'vivo', '第 3 步（vivo 手机建议加做）'],
  ['samsung', 'vivo', undefined],
  [null, null, undefined],
])('the brand %s of the maker %s has as third step %s', (deviceBrand, deviceManufacturer, heading) => {
  Object.assign(facts, { deviceBrand, deviceManufacturer });
  // Without this, a mark written by an earlier case could stand in for the one expected here.
  stored.clear();
  open();
  expect(screen.queryByText(/^第 3 步/)?.props['children']).toBe(heading);
  expect(stored.get('@tavmo:always-on-vpn-guide-shown')).toBe(String(Date.now()));
});

it.each([
  ['openVpnSettings', 'android.settings.VPN_SETTINGS'],
  ['openBatterySettings', 'android.settings.IGNORE_BATTERY_OPTIMIZATION_SETTINGS'],
])("%s opens its page at each tap, and the app's own where the phone has none", async (button, intent) => {
  // The battery button belongs to the third step, which needs a brand such as this one.
  facts['deviceBrand'] = 'OPPO';
  // A page that never answers leaves no button dead.
  launch.mockReturnValueOnce(new Promise(() => undefined)).mockRejectedValueOnce(new Error('refused'));
  open();
  await press(button);
  expect(openAppPage).not.toHaveBeenCalled();
  await press(button);
  expect(launch.mock.calls).toEqual([[intent], [intent]]);
  expect(openAppPage).toHaveBeenCalledTimes(1);
});

it.each(['back', 'done', 'later'])('%s leads back, or to the dashboard when nothing lies behind', async (button) => {
  const app = open('/elsewhere');
  act(() => router.push('/guide'));
  await press(button);
  expect(app.getPathname()).toBe('/elsewhere');
  // First the guide lay on top of another screen; replacing that screen leaves nothing behind it,
  // so the same button has to fall back to the dashboard.
  act(() => router.replace('/guide'));
  await press(button);
  expect(app.getPathname()).toBe('/dashboard');
});
