/*
 * Collects three kinds of reports in memory, each in an array of its own that is handed back with
 * the routes. A handler checks the shape of the body first and stores it only when all of it
 * holds, so a refused request leaves no trace in the arrays. Only connectivity events need a
 * signed-in caller. Log reports are read from the raw bytes, since they may arrive as gzip in
 * base64.
 */
import { gunzipSync } from 'node:zlib';
import { DEVELOPMENT_ROUTES } from '@/settings/development';
import { asRecord, asText, parseJson, type JsonRecord } from '@/utils/common/check';
import type { SignedIn } from './callers';
import { refusal, success, type Routes, type ServiceRequest } from './exchange';

interface LogReport {
  id: number;
  /** The report as the app wrote it, unpacked. */
  report: JsonRecord;
  compressed: boolean;
  bytes: number;
}

/**
 * Gives null for whatever cannot be read as a record, so the caller has one case to refuse.
 */
function unpack({ header, bytes }: ServiceRequest): JsonRecord | null {
  if (header('x-body-transfer') !== 'base64') return asRecord(parseJson(bytes.toString()));
  try {
    return asRecord(parseJson(gunzipSync(Buffer.from(bytes.toString(), 'base64')).toString()));
  } catch {
    return null; // What does not unpack is no report.
  }
}

const EVENT_TYPES: readonly unknown[] = [
  'connect_success',
  'connect_fail',
  'fallback_switch',
  'outbound_ban',
  'latency_report',
  'content_plane_probe',
  'diagnostic_auto_protocol_switch',
  'phase4_features_check',
  'experiment_observation',
  'slow_proxy_drop',
];
/**
 * Version 4 in lower case only; an upper-case id does not match.
 */
const UUID = /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/;

function isConnectivityEvent(value: unknown): value is JsonRecord {
  // The defaults let absent fields pass the type checks below. An explicit null gets no default,
  // so `nodeId: null` fails.
  const { clientEventId, eventType, platform, nodeId = 0, latencyMs = 0, probeBatch = [] } = asRecord(value) ?? {};
  const isNamed = UUID.test(asText(clientEventId) ?? '') && EVENT_TYPES.includes(eventType) && platform === 'android';
  return isNamed && typeof nodeId === 'number' && typeof latencyMs === 'number' && Array.isArray(probeBatch);
}

/** Takes log reports, connectivity events and the app's own events, and keeps them for whoever wants to read them. */
export function createReports(signedIn: SignedIn) {
  const logReports: LogReport[] = [];
  const connectivityEvents: JsonRecord[] = [];
  const clientEvents: JsonRecord[] = [];

  const routes: Routes = {
    [`POST ${DEVELOPMENT_ROUTES.n}`]: (request) => {
      const report = unpack(request);
      if (!report || !asText(report['trigger']) || !Array.isArray(report['logs'])) return refusal('VALIDATION_FAILED');
      // Ids count from 1 and stay unique as long as entries are only appended.
      const id = logReports.length + 1;
      const compressed = request.header('x-body-transfer') === 'base64';
      // `bytes` is the size as sent, before any unpacking.
      logReports.push({ id, report, compressed, bytes: request.bytes.length });
      return success({ id, stored: 1 });
    },

    [`POST ${DEVELOPMENT_ROUTES.o}`]: signedIn(({ body }) => {
      // A body without an `events` array is taken as a single event. An empty array passes and
      // stores nothing.
      const events = Array.isArray(body['events']) ? (body['events'] as unknown[]) : [body];
      // One bad event refuses the whole batch, so a batch is never stored in part.
      if (!events.every(isConnectivityEvent)) return refusal('VALIDATION_FAILED');
      connectivityEvents.push(...events);
      return success(null);
    }),

    'POST /api/client/veltrane/event': ({ body }) => {
      const { eventType, deviceId, payload } = body;
      if (!asText(eventType) || !asText(deviceId) || !asRecord(payload)) return refusal('VALIDATION_FAILED');
      clientEvents.push(body);
      return success(null);
    },
  };

  return { routes, logReports, connectivityEvents, clientEvents };
}
