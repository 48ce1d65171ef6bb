/*
 * Checks the five-second cache, the filtering of fields and two kinds of failure against a fake
 * native module. The last reading lives in the module and outlasts a test, so time has to move
 * between tests.
 */
import { native } from '@/tests/platform/native-modules';
import { logger } from '@/utils/logger';
import { getCarrierInfo, getLastCarrierSnapshot, runCarrierInfoProbeAndLog } from '.';

let now = 1_000_000;
beforeEach(() => {
  // A minute per test makes the reading of the one before too old for the cache.
  jest.useFakeTimers({ now: (now += 60_000) });
});

test('a reading is kept for five seconds from the start of its call', async () => {
  const read = jest.fn(async () => {
    // The call itself takes a second; counted from its end, the reading would still hold at 5,000
    // ms and no second call would come.
    jest.advanceTimersByTime(1_000);
    return { carrierSlug: 'cn-mobile' };
  });
  native.box = { getCarrierInfo: read };
  await getCarrierInfo();
  jest.setSystemTime(now + 4_999);
  expect(await getCarrierInfo()).toEqual({ platform: 'android', queriedAt: now, carrierSlug: 'cn-mobile' });
  expect(read).toHaveBeenCalledTimes(1);
  jest.setSystemTime(now + 5_000);
  await getCarrierInfo();
  expect(read).toHaveBeenCalledTimes(2);
});

test('only fields of the right type are taken', async () => {
  // The null entry goes, and so do the text 'yes' for a boolean and the unlisted `other`.
  const carriers = [null, { mccMnc: '46000', allowsVOIP: 'yes', other: 1 }];
  native.box = { getCarrierInfo: async () => ({ platform: 'x', queriedAt: 5, sdkInt: '34', carriers, radioTypes: { a: 'LTE', b: 5 } }) };
  expect(await getCarrierInfo()).toEqual({ platform: 'x', queriedAt: 5, carriers: [{ mccMnc: '46000' }], radioTypes: { a: 'LTE' } });
});

test('a missing module is asked for again, a refusal is remembered', async () => {
  const logged = jest.spyOn(logger, 'logApp').mockResolvedValue(true);
  native.box = {};
  await runCarrierInfoProbeAndLog({ trigger: 'cold-start' });
  expect(logged).toHaveBeenCalledWith('info', '[CarrierInfo] probed', expect.objectContaining({ error: 'native_module_unavailable', mccMnc: '' }));

  // No time has passed since the last call: had the missing module been remembered, its error
  // would come back here.
  native.box = { getCarrierInfo: () => Promise.reject(new Error('no permission')) };
  expect(await getCarrierInfo()).toMatchObject({ error: 'no permission' });
  expect(getLastCarrierSnapshot()).toMatchObject({ at: now, info: { error: 'no permission' } });
});
