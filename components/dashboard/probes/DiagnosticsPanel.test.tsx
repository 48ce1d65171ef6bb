import { act, fireEvent, render, screen } from '@testing-library/react-native';

import { getLastContentPlaneProbeSnapshot, probeContentPlane } from '@/utils/probes/content';
import type { ContentProbeSiteResult } from '@/utils/probes/records';

import { DiagnosticsPanel } from './DiagnosticsPanel';

jest.mock('@/utils/probes/content');

const part = (name: string) => screen.getByTestId(`dashboard.diagnosticsPanel.${name}`);
const pass = (ms: number) => act(() => jest.advanceTimersByTime(ms));

function record(sites: Partial<ContentProbeSiteResult>[], ageMs = 0): void {
  const results = sites.map((site, at) => ({ label: `s${at}`, url: '', ok: false, failmode: '', elapsedMs: 0, ...site }));
  const passed = results.filter(({ ok }) => ok).length;
  const counts = { total: results.length, pass: passed, fail: results.length - passed };
  jest.mocked(getLastContentPlaneProbeSnapshot).mockReturnValue({
    summary: { nodeId: 7, protocol: 'sk6', trigger: 'manual', elapsedMs: 1, stale: false, results, ...counts },
    recordedAt: Date.now() - ageMs,
  });
}

beforeEach(() => {
  jest.useFakeTimers();
  jest.clearAllMocks();
  jest.mocked(getLastContentPlaneProbeSnapshot).mockReturnValue({ summary: null, recordedAt: 0 });
});
afterEach(() => jest.useRealTimers());

test('it follows the probes while it is open, and stands still while it is closed', () => {
  render(<DiagnosticsPanel defaultExpanded nodeId={7} />);
  expect(screen.getByText('尚未測試 · 尚未測試')).toBeVisible();
  expect(part('empty')).toBeVisible();
  expect(screen.queryByLabelText('重新測試')).toBeNull();

  record([{ ok: true }, {}]);
  pass(10_000);
  expect(screen.getByText('1/2 正常 · 10 秒前')).toBeVisible();

  fireEvent.press(screen.getByLabelText('收起網路體檢結果'));
  record([{ ok: true }]);
  pass(120_000);
  expect(screen.getByText('1/2 正常 · 10 秒前')).toBeVisible();
  expect(screen.queryByText('s0')).toBeNull();
  fireEvent.press(screen.getByLabelText('展開網路體檢結果'));
  expect(screen.getByText('1/1 正常 · 2 分鐘前')).toBeVisible();
});

test.each([
  [-1, '剛剛'],
  [59_900, '59 秒前'],
  [60_000, '1 分鐘前'],
  [3_599_000, '59 分鐘前'],
  [86_340_000, '23 小時前'],
  [86_400_000, '尚未測試'],
])('a probe of %d ms ago reads %s', (ageMs, text) => {
  record([], ageMs);
  render(<DiagnosticsPanel nodeId={7} />);
  expect(screen.getByText(`0/0 正常 · ${text}`)).toBeVisible();
});

test.each<[Partial<ContentProbeSiteResult>, string, string]>([
  [{ ok: true, httpCode: 200, bodyBytes: 1536, elapsedMs: 812 }, '正常', '200 · 2KB · 812ms'],
  [{ error: 'timeout' }, '逾時', '—'],
  [{ error: 'timeout-body', httpCode: 200, elapsedMs: 9 }, '逾時', '200 · — · 9ms'],
  [{ error: 'http_503', bodyBytes: 0 }, 'HTTP 錯誤', '0B'],
  [{ error: 'http_302', bodyBytes: 1_048_575 }, '失敗', '1024KB'],
  [{ error: 'body_too_small', bodyBytes: 1023 }, '回應過短', '1023B'],
  [{ error: 'keyword_below_threshold', bodyBytes: 1_048_576 }, '內容不符', '1.0MB'],
])('the line of %j', (site, status, detail) => {
  record([site]);
  render(<DiagnosticsPanel defaultExpanded nodeId={7} />);
  expect(part('site.s0')).toContainElement(screen.getByText(status));
  expect(part('site.s0')).toContainElement(screen.getByText(detail));
});

test('a new probe needs a node, runs once, and shows when it ends', async () => {
  let end = () => {};
  jest.mocked(probeContentPlane).mockReturnValue(new Promise((resolve) => (end = resolve)));
  record([{}]);
  render(<DiagnosticsPanel defaultExpanded nodeId={null} />);
  expect(part('refresh')).toBeDisabled();

  screen.rerender(<DiagnosticsPanel defaultExpanded nodeId={7} protocol="sk6" />);
  fireEvent.press(part('refresh'));
  fireEvent.press(part('refresh'));
  expect(jest.mocked(probeContentPlane).mock.calls).toEqual([[{ nodeId: 7, protocol: 'sk6', trigger: 'manual' }]]);
  expect(screen.getByLabelText('測試中')).toBeBusy();
  expect(part('refresh.spinner')).toBeVisible();

  record([{ ok: true }]);
  await act(async () => end());
  expect(screen.getByText('1/1 正常 · 0 秒前')).toBeVisible();
  expect(screen.getByLabelText('重新測試')).toBeEnabled();
});
