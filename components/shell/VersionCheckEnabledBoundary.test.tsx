/*
 * Runs the real version check behind the boundary against a faked HTTP reply and walks through one
 * story: an update is recommended, opened, postponed, and later forced. The steps build on each
 * other and on the faked clock, so their order matters.
 */
import { act, fireEvent, render, screen } from '@testing-library/react-native';
import { Text } from 'react-native';

import * as openUrl from '@/platform/open-url';
import { reply, setHttpFetch } from '@/tests/platform/http';
import { native } from '@/tests/platform/native-modules';

import { VersionCheckEnabledBoundary } from './VersionCheckEnabledBoundary';

jest.useFakeTimers();
jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));
jest.mock('@/platform/open-url', () => ({ openUrl: jest.fn(async () => undefined) }));

/**
 * Moves the faked clock inside act and lets pending promises settle; pass(0) is enough for the
 * first check to answer.
 */
const pass = (ms: number) => act(() => jest.advanceTimersByTimeAsync(ms));

it('offers an update over the app, takes "later" for an answer, and asks again about a forced one', async () => {
  // The faked fetch reads this variable at each request, so assigning it later changes what the
  // next check hears.
  let data: object = { status: 'recommend_update', latestVersion: '2.0.0', updateUrl: 'https://get.test/app' };
  native.box = { rc: { u: 'https://api.test', r: { u: '/version' } } };
  setHttpFetch(async () => reply(200, { code: 0, msg: '', data }));
  render(
    <VersionCheckEnabledBoundary>
      <Text>the app</Text>
    </VersionCheckEnabledBoundary>,
  );
  await pass(0);
  expect(screen.getByText('最新版本：v2.0.0')).toBeVisible();
  fireEvent.press(screen.getByText('立即更新'));
  expect(openUrl.openUrl).toHaveBeenCalledWith('https://get.test/app');
  expect(screen.getByText('有新版本')).toBeVisible();

  fireEvent.press(screen.getByText('稍後提醒'));
  await pass(600_000);
  expect(screen.queryByText('有新版本')).toBeNull();

  // A dismissed recommendation must not silence a forced update: the prompt returns, with the app
  // still drawn beneath it.
  data = { status: 'force_update' };
  await pass(600_000);
  expect(screen.getByText('请更新版本')).toBeVisible();
  expect(screen.getByText('the app')).toBeVisible();
});
