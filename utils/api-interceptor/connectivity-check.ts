import { httpRequest } from '@/platform/http';
import { CONNECTIVITY_SITES } from '@/settings/connectivity';
import { isWithin } from '@/utils/common/clock';
import { startDeadline } from '@/utils/common/deadline';
import { logApp } from '@/utils/logger';

const CONNECTIVITY_CHECK_TIMEOUT_MS = 5_000;
const NETWORK_DIAGNOSTIC_MIN_INTERVAL_MS = 60_000;

let lastCheckAt = -Infinity;

/** Whether public sites can be reached, with one detail for each in the order of their answers. */
export async function checkNetworkConnectivity(): Promise<{ connected: boolean; details: string }> {
  const details: string[] = [];
  let connected = false;
  const ask = async ({ name, url }: (typeof CONNECTIVITY_SITES)[number]) => {
    const deadline = startDeadline(CONNECTIVITY_CHECK_TIMEOUT_MS);
    try {
      const { ok, status } = await httpRequest(url, { method: 'HEAD', signal: deadline.signal });
      connected ||= ok;
      details.push(ok ? `${name}: 可访问` : `${name}: 不可访问(${status})`);
    } catch {
      details.push(`${name}: 连接失败`);
    } finally {
      deadline.end();
    }
  };
  await Promise.all(CONNECTIVITY_SITES.map(ask));
  return { connected, details: details.join('; ') };
}

/** After a time-out: tells in the log whether the network or only the backend is out of reach. */
export async function diagnoseNetwork(): Promise<void> {
  if (isWithin(NETWORK_DIAGNOSTIC_MIN_INTERVAL_MS, lastCheckAt)) return;
  lastCheckAt = Date.now();
  logApp('info', '網路診斷結果', await checkNetworkConnectivity());
}
