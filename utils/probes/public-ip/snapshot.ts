import { httpRequest } from '@/platform/http';
import { startDeadline } from '@/utils/common/deadline';
import { getVpnProbeScope } from '@/utils/probes/scope';
import { recordExitSnapshot } from '@/utils/telemetry/exit-snapshot';
import { isLikelyPublicIp, servicesFor, type IpEchoService } from './services';

const TIMEOUT_MS = 10_000;

async function ask({ url, read }: IpEchoService, signal: AbortSignal): Promise<string> {
  const reply = await httpRequest(url, { headers: { 'Cache-Control': 'no-cache' }, signal });
  const ip = reply.ok ? read(await reply.text()) : null;
  if (ip === null || !isLikelyPublicIp(ip)) throw new Error(`no address in the answer of ${url}`);
  return ip;
}

/** Asks all services at once. The first address ends the others' requests, and so does the end of the tunnel. */
async function askThroughTunnel(): Promise<string | null> {
  const deadline = startDeadline(TIMEOUT_MS, getVpnProbeScope().signal);
  try {
    const exitIp = await Promise.any(servicesFor(true).map((service) => ask(service, deadline.signal)));
    recordExitSnapshot({ exitIp });
    return exitIp;
  } catch {
    return null; // No service gave an address; there is nothing more to tell.
  } finally {
    deadline.cancel();
    deadline.end();
  }
}

/** Asks one service after the other, the backend first. */
async function askDirectly(): Promise<string | null> {
  for (const service of servicesFor(false)) {
    const deadline = startDeadline(TIMEOUT_MS);
    try {
      return await ask(service, deadline.signal);
    } catch {
      // The next one may answer.
    } finally {
      deadline.end();
    }
  }
  return null;
}

/** The address that the internet sees this phone under, or null when nobody tells. Never rejects. */
export function fetchPublicIPSnapshot(connected: boolean): Promise<string | null> {
  return connected ? askThroughTunnel() : askDirectly();
}
