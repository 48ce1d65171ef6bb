import { deriveKeloConnectGate, type KeloConnectGateInput } from './gate';

const OPEN: KeloConnectGateInput = {
  isMemberMode: true,
  isVpnConnected: false,
  freeTrafficLoaded: true,
  remainingMb: 100,
  paidVpnAccess: false,
  quotaExhausted: false,
  subscriptionExpired: false,
  memberNodeCount: 3,
  memberNodesLoading: false,
  redeemHidden: false,
  memberNodesLoadFailed: false,
};

test.each<[Partial<KeloConnectGateInput>, string | null]>([
  [{}, null],
  [{ remainingMb: 0 }, '无可用流量，请购买套餐或输入序号'],
  [{ remainingMb: 0, redeemHidden: true }, '无可用流量，请购买套餐'],
  [{ remainingMb: null, subscriptionExpired: true }, '套餐已到期，请续费后再连接'],
  [{ remainingMb: 0, paidVpnAccess: true }, null],
  [{ remainingMb: 0, freeTrafficLoaded: false }, null],
  [{ remainingMb: 0, quotaExhausted: true }, '本期流量已用完，购买流量重置包可恢复当期流量'],
  [{ remainingMb: 0, quotaExhausted: true, isVpnConnected: true }, null],
  [{ memberNodeCount: 0, memberNodesLoading: true }, null],
  [{ memberNodeCount: 0 }, '暂无可用节点，请购买套餐或输入序号'],
  [{ memberNodeCount: 0, memberNodesLoadFailed: true }, '节点加载失败，请检查网络后重试'],
])('a connect with %j is answered with %j', (change, toastText) => {
  expect(deriveKeloConnectGate({ ...OPEN, ...change })).toMatchObject({ blocked: toastText !== null, toastText });
});
