import { devConsole } from '@/platform/console';
import { randomUuid } from '@/platform/random';
import { apiFetch } from '@/utils/api-interceptor';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { BRAND_FEATURES } from '@/utils/brand';
import { errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { awaitAuthReady } from './auth-ready';
import { toWire, type ConnectivityEvent } from './events';

const TOKEN_WAIT_MS = 8_000;

async function send(event: ConnectivityEvent): Promise<void> {
  const { eventType } = event;
  const start = Date.now();
  const isReady = await awaitAuthReady(TOKEN_WAIT_MS);
  const waitedMs = Date.now() - start;
  const facts = { eventType, waitedMs, authNamespace: BRAND_FEATURES.memberAuthEnabled ? 'member' : 'legacy' };
  if (!isReady) {
    logApp('warn', '[ConnectivityReporter] awaitAuthReady timeout,drop event', facts);
    return;
  }
  logApp('info', `[ConnectivityReporter] await-auth-ready gate fired (waited ${waitedMs}ms)`, facts);
  const clientEventId = randomUuid();
  try {
    await apiFetch(apiRoutes[ROUTE_KEYS.connectivityReportRoute], toWire(clientEventId, event), { silent: true });
  } catch (error) {
    const failure = { eventType, error: errorMessage(error), clientEventId };
    logApp('warn', '[ConnectivityReporter] 回報失敗,best-effort drop', failure);
  }
}

/** Tells the backend of a connect, switch, ban or measurement. The event is dropped when that fails. */
export function reportConnectivity(event: ConnectivityEvent): void {
  send(event).catch((error: unknown) => devConsole.warn('[ConnectivityReporter]', error));
}
