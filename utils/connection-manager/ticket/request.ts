import { apiFetch } from '@/utils/api-interceptor';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { errorMessage } from '@/utils/common/check';
import { sleepUnlessAborted, unlessAborted, wallTimeout } from '@/utils/common/deadline';
import { logApp } from '@/utils/logger';
import { withPlatform, type ConnectionContext } from '../device';
import { isTicketRefused } from '../refusals';
import type { InflightTicketCall } from './inflight';

const TICKET_RETRY_DELAYS_MS = [1_000, 2_000];
const TICKET_ATTEMPT_TIMEOUT_MS = 5_000;
const WALL_LIMIT_LABEL = 'connect-ticket-total-deadline';

/** The ticket's route lies beside that of the connect report. */
function connectTicketEndpoint(): string {
  const path = apiRoutes[ROUTE_KEYS.connectReportRoute];
  return `${path.slice(0, path.lastIndexOf('/') + 1)}ticket`;
}

async function attemptOnce(body: object, call: InflightTicketCall): Promise<unknown> {
  const { signal, remainingMs } = call;
  if (remainingMs <= 0) call.abort('deadline');
  call.throwIfAborted();
  const timeout = Math.min(TICKET_ATTEMPT_TIMEOUT_MS, remainingMs);
  // After a 401 the request waits for a refresh of the token, which does not hear the signal.
  const reply = unlessAborted(apiFetch(connectTicketEndpoint(), body, { silent: true, signal, timeout }), signal);
  const data = await wallTimeout(reply, remainingMs, WALL_LIMIT_LABEL);
  call.throwIfAborted();
  return data;
}

/** Asks up to three times within the call's time, and resolves to the data of the reply. */
export async function requestTicket(context: ConnectionContext, call: InflightTicketCall): Promise<unknown> {
  const body = withPlatform(context);
  call.startBudget(context);
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await attemptOnce(body, call);
    } catch (error) {
      if (errorMessage(error).includes(WALL_LIMIT_LABEL)) call.abort('deadline');
      call.throwIfAborted();
      const delayMs = TICKET_RETRY_DELAYS_MS[attempt];
      if (isTicketRefused(error) || delayMs === undefined) throw error;
      if (call.remainingMs <= delayMs) call.abort('deadline');
      call.throwIfAborted();
      logApp('warn', 'connect ticket 簽出失敗 — retry', { attempt: attempt + 1, delayMs, error: errorMessage(error) });
      await sleepUnlessAborted(delayMs, call.signal);
      call.throwIfAborted('connect ticket retry aborted');
    }
  }
}
