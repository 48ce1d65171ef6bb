import { facts, resetFacts } from '@/tests/platform/app-info';
import { native } from '@/tests/platform/native-modules';
import { changeNetwork, networkState } from '@/tests/platform/network-state';
import { systemClock } from '@/utils/common/clock';
import { logApp } from '@/utils/logger';
import type { NetworkReading } from '@/utils/network-state';
import { createOemNetwork } from './oem-network';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

const WIFI: NetworkReading = { type: 'wifi', isConnected: true, isInternetReachable: true, details: {} };
const cellular = (cellularGeneration: string | null) => ({ type: 'cellular', details: { cellularGeneration } });
const wifiOff = { details: { isWifiEnabled: false } };
const untyped = { type: 'unknown' };

let service: ReturnType<typeof createOemNetwork>;

/** One probe after a pause: its record, and its lines by their tags. */
async function probe(change: Partial<NetworkReading>, { afterMs = 1_000, treatCn = false, previousStable = '' } = {}) {
  jest.advanceTimersByTime(afterMs);
  jest.mocked(logApp).mockClear();
  changeNetwork({ ...WIFI, ...change });
  const record = await service.runOemNetInfoProbeAndLog({ stateTransition: 'a->b', treatCn, previousStable });
  const line = (tag: string) => jest.mocked(logApp).mock.calls.find(([, message]) => message.includes(tag))?.[2];
  return { ...record, found: line('inconsistency'), decided: line('corrective'), carrier: line('NetInfoFallback') };
}

beforeEach(() => {
  jest.useFakeTimers();
  resetFacts();
  service = createOemNetwork(systemClock);
});
afterEach(() => jest.useRealTimers());

it.each([
  ['Redmi', 'T1', 'xiaomi-miui'],
  ['HUAWEI HONOR', 'T1', 'honor-magicos'],
  ['realme', 'T1', 'oppo-coloros'],
  ['', 'SM-S918B', 'samsung-oneui'],
  ['Other', 'SM-S918B', 'unknown'],
])('the brand "%s" with the model %s is of the family %s', async (deviceBrand, deviceModel, oem) => {
  Object.assign(facts, { deviceBrand, deviceModel });
  expect(await probe({})).toMatchObject({ oem, inconsistencies: [], found: undefined, decided: undefined });
});

it.each([
  [{ isConnected: null }, false, 'isconnected-null', 'wifi', 'marker-only'],
  [wifiOff, false, 'type-wifi-but-wifi-disabled', 'cellular', 'miui-wifi-toggled-fallback-cellular'],
  [untyped, false, 'type-unknown-but-connected', 'unknown', 'marker-only'],
  [untyped, true, 'type-unknown-but-connected', 'cellular', 'east-asia-unknown-treated-cellular'],
  [cellular(null), false, 'cellular-gen-missing', 'cellular', 'marker-only'],
])('a first reading %j, treatCn %s, is %s', async (reading, treatCn, kind, correctiveType, reason) => {
  const { found, decided } = await probe(reading, { treatCn });
  expect([found, decided]).toMatchObject([{ kinds: [kind], burstCount: 0 }, { correctiveType, reason }]);
});

it('overrides the type at most every 500 ms, and holds the stable one while the generation flaps', async () => {
  await probe(wifiOff);
  expect((await probe(wifiOff, { afterMs: 499 })).decided).toMatchObject({ applied: false, reason: 'debounced' });
  expect((await probe(wifiOff, { afterMs: 1 })).decided).toMatchObject({ applied: true });
  await probe(cellular('4G'));
  expect((await probe(cellular('4g'))).inconsistencies).toEqual([]);
  const { decided } = await probe(cellular('5g'), { previousStable: 'wifi' });
  expect(decided).toMatchObject({ inconsistencies: ['cellular-gen-flap'], correctiveType: 'wifi', applied: false });
});

it('reports a burst of three changes until the type changes again', async () => {
  const burst = (burstCount: number) => ({ kinds: ['type-flap-burst'], burstCount });
  await probe({});
  expect((await probe(cellular('4g'))).found).toMatchObject(burst(1));
  expect((await probe({})).found).toMatchObject(burst(2));
  expect((await probe({})).found).toBeUndefined();
  expect((await probe(cellular('4g'))).found).toMatchObject(burst(3));
  expect((await probe(cellular('4g'), { afterMs: 10_000 })).found).toMatchObject(burst(3));
  expect((await probe({})).found).toMatchObject(burst(1));
  expect((await probe({})).found).toBeUndefined();
});

it('adds the carrier to a connection without a type', async () => {
  jest.advanceTimersByTime(60_000); // Past any reading of the carrier that is still kept.
  const carriers = [{ carrierName: 'First', mccMnc: '46001' }];
  native.box = { getCarrierInfo: async () => ({ networkOperator: '46000', networkOperatorName: '', carriers }) };
  expect((await probe(wifiOff)).carrier).toBeUndefined();
  expect((await probe(untyped)).carrier).toMatchObject({ operatorName: 'First', mccMnc: '46000', carrierError: null });
});

it('takes a failed reading for no change of type', async () => {
  await probe({});
  jest.spyOn(networkState, 'fetch').mockRejectedValueOnce(new Error('busy'));
  expect(await probe({})).toMatchObject({ netInfoType: 'unknown', netInfoIsConnected: null, inconsistencies: [] });
  expect(logApp).not.toHaveBeenCalled();
  expect((await probe({})).inconsistencies).toEqual([]);
});
