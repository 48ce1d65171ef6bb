/*
 * Checks the form of the session id and the text of the version marker, with `updates` mocked as a
 * build that has neither an update id nor a channel. The id and the fire points already written
 * are kept in their modules, so the order of calls matters.
 */
import { facts } from '@/tests/platform/app-info';
import { logger } from '@/utils/logger';
import { emitVersionMarker, getAppSessionId, nextPlaybackAttemptId } from '.';

jest.mock('@/platform/updates', () => ({ updates: { updateId: null, runtimeVersion: '1.0', channel: '' } }));

test('ids are well-formed, and the session keeps its own', () => {
  // These bits fill the first twelve hex digits; the 7 and the [89ab] further on are the version
  // and variant of the UUID.
  jest.useFakeTimers({ now: 0x0123456789ab });
  const id = getAppSessionId();
  jest.useRealTimers();
  expect(id).toMatch(/^01234567-89ab-7[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/);
  expect(getAppSessionId()).toBe(id);
  expect(nextPlaybackAttemptId()).not.toBe(nextPlaybackAttemptId());
});

test('the version marker names the build, and a cold start only once', () => {
  const logged = jest.spyOn(logger, 'logApp').mockResolvedValue(true);
  // A null level must read 'Android unknown'.
  facts['apiLevel'] = null;
  emitVersionMarker('cold_start');
  emitVersionMarker('cold_start');
  emitVersionMarker('updates_check');
  emitVersionMarker('updates_check');
  expect(logged.mock.calls.map(([, message]) => message.split(' ')[1])).toEqual([
    'firePoint=cold_start',
    'firePoint=updates_check',
    'firePoint=updates_check',
  ]);
  expect(logged.mock.calls[0]?.[1]).toBe(
    '[VersionMarker] firePoint=cold_start versionName=1.0.0 versionCode=1 scriptBundleHash=native runtimeVersion=1.0 ' +
      'channel=default platform=android platformVersion=Android unknown commitSha=local buildTimestamp=unknown',
  );
});
