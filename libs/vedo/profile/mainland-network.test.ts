import { native } from '@/tests/platform/native-modules';
import { getCarrierInfo } from '@/utils/telemetry/carrier';
import { compactF1Config } from './mainland-network';

test('mainland networks keep off the ranges that they reset', async () => {
  expect(compactF1Config()).toBeUndefined();
  jest.useFakeTimers();
  const read = async (info: object) => {
    jest.setSystemTime(Date.now() + 5_000);
    native.box = { getCarrierInfo: async () => info };
    await getCarrierInfo();
    return compactF1Config();
  };
  expect(await read({ carrierSlug: 'cn-unicom' })).toMatchObject({ slug: 'cn-unicom', simState: '', countryIso: '' });
  expect(await read({ simState: 'absent', networkCountryIso: 'cn' })).toMatchObject({
    slug: '',
    cidrs: [expect.any(String), expect.any(String), expect.any(String)],
  });
  expect(await read({ carrierSlug: 'hk-csl', simState: 'ready', networkCountryIso: 'cn' })).toBeUndefined();
  jest.useRealTimers();
});
