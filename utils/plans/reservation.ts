/*
 * Reports interest in a reservation to the backend and opens the chat link. Both trackers build
 * their payload at once and hand it to `sendEvent`, which they do not await, so callers never
 * learn whether the event arrived. A failure ends as a log entry under the text that the tracker
 * passed in.
 */
import { openUrl } from '@/platform/open-url';
import { updates } from '@/platform/updates';
import { RESERVATION_URL } from '@/settings/reservation';
import { backendFetch, readAppVersion as resolveAppVersion } from '@/utils/backend/fetch';
import { asText, errorMessage } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { shortDeviceId } from '@/utils/account/install-report';

const EVENT_PATH = '/api/client/veltrane/event';
const RESERVATION_SOURCE = 'veltrane_pilot';
const STORE_RESERVATION_EVENT_TYPE = 'reservation_button_clicked';

const resolveChannel = (): string => asText(updates.channel) ?? 'unknown';

/** Once, without a token; an event that is lost is only logged. */
async function sendEvent(eventType: string, details: object, failure: string): Promise<void> {
  try {
    // The id is awaited inside the `try`, so failing to get it is logged just like a failed
    // request. `details` is spread last and would win over an earlier key of the same name.
    const body = JSON.stringify({ eventType, deviceId: await shortDeviceId(), ...details });
    const headers = { 'Content-Type': 'application/json' };
    const reply = await backendFetch(EVENT_PATH, { method: 'POST', headers, body });
    // It says nothing of interest, but the request holds its connection until it is taken.
    await reply.bytes();
  } catch (error) {
    logApp('warn', failure, { error: errorMessage(error) });
  }
}

export function trackReservationClick(): void {
  const payload = { source: RESERVATION_SOURCE };
  void sendEvent('reservation_click', { payload }, 'veltrane reservation event track failed');
}

export function trackStoreReservation({ plan = '', campaign = '' }: { plan?: string; campaign?: string } = {}): void {
  // Taken once, so that `occurredAt` and the payload's `timestamp` are equal, and taken before the
  // wait for the device id can shift it.
  const occurredAt = new Date().toISOString();
  const build = { app_version: resolveAppVersion(), channel: resolveChannel() };
  const payload = { source: RESERVATION_SOURCE, plan, ...build, campaign, timestamp: occurredAt };
  const failure = 'veltrane store reservation event track failed';
  void sendEvent(STORE_RESERVATION_EVENT_TYPE, { occurredAt, payload }, failure);
}

/** Opens the community chat without waiting for the backend. Never rejects. */
export async function openReservation(): Promise<void> {
  // Comes first and is not awaited, so the report is under way even if the link then fails to
  // open.
  trackReservationClick();
  try {
    await openUrl(RESERVATION_URL);
  } catch (error) {
    logApp('warn', 'veltrane reservation openURL failed', { error: errorMessage(error) });
  }
}
