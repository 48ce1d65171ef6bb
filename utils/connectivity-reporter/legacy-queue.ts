import { keyValue } from '@/platform/key-value';
import { apiFetch } from '@/utils/api-interceptor';
import { apiRoutes, ROUTE_KEYS } from '@/utils/backend/runtime-config';
import { asFiniteNumber, asRecord, errorMessage, isRecord, parseJson, type JsonRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { awaitAuthReady } from './auth-ready';
import { toWire } from './events';

/** Events that versions before this one kept for later. None is added any more. */
const QUEUE_KEY = 'connectivity-reporter-queue-v1';
const BATCH_SIZE = 50;
const TOKEN_WAIT_MS = 2_000;

type Entry = JsonRecord & { clientEventId: string; payload: JsonRecord };

const isEntry = (value: unknown): value is Entry =>
  isRecord(value) && typeof value['clientEventId'] === 'string' && isRecord(value['payload']);

let takesBatches = true;
let running: Promise<void> | null = null;

export const dropLegacyQueue = (): Promise<void> => keyValue.remove(QUEUE_KEY);

async function readQueue(): Promise<Entry[]> {
  const text = await keyValue.get(QUEUE_KEY);
  if (text === null) return [];
  const entries = parseJson(text);
  if (Array.isArray(entries)) return entries.filter(isEntry);
  await dropLegacyQueue();
  return [];
}

async function writeQueue(entries: readonly Entry[]): Promise<void> {
  try {
    await keyValue.set(QUEUE_KEY, JSON.stringify(entries));
  } catch (error) {
    logApp('warn', '[ConnectivityReporter] queue persist failed', { error: errorMessage(error), size: entries.length });
  }
}

const post = (body: JsonRecord) => apiFetch(apiRoutes[ROUTE_KEYS.connectivityReportRoute], body, { silent: true });
const toBody = ({ clientEventId, payload }: Entry) => toWire(clientEventId, payload);

/** The status with which the backend turned down a batch as such, as older ones do. */
function refusalOfBatch(error: unknown): number | null {
  const status = asFiniteNumber(asRecord(error)?.['status']) ?? 0;
  return status >= 400 && status < 500 && status !== 401 && status !== 403 ? status : null;
}

/** Resolves to how many of the entries, from the first on, have arrived. */
async function sendOneByOne(batch: readonly Entry[]): Promise<number> {
  for (const [at, entry] of batch.entries()) {
    try {
      await post(toBody(entry));
    } catch {
      // The caller keeps what did not arrive.
      return at;
    }
  }
  return batch.length;
}

async function sendBatch(batch: readonly Entry[]): Promise<number> {
  if (!takesBatches || batch.length === 1) return sendOneByOne(batch);
  try {
    await post({ events: batch.map(toBody) });
    return batch.length;
  } catch (error) {
    const status = refusalOfBatch(error);
    if (status === null) return 0;
    takesBatches = false;
    logApp('info', '[ConnectivityReporter] BO rejected batch shape — falling back to per-event POST', { status });
    return sendOneByOne(batch);
  }
}

async function flush(): Promise<void> {
  if (!(await awaitAuthReady(TOKEN_WAIT_MS))) return;
  for (let queue = await readQueue(); queue.length > 0; ) {
    const batch = queue.slice(0, BATCH_SIZE);
    const sent = await sendBatch(batch);
    const failed = batch.slice(sent).map((entry) => ({ ...entry, attempts: (asFiniteNumber(entry['attempts']) ?? 0) + 1 }));
    queue = [...failed, ...queue.slice(BATCH_SIZE)];
    await writeQueue(queue);
    if (failed.length > 0) return;
  }
}

export function flushConnectivityQueue(): Promise<void> {
  return (running ??= flush().finally(() => {
    running = null;
  }));
}

export async function getConnectivityQueueSize(): Promise<number> {
  return (await readQueue()).length;
}

export const getRetryBackoffsMs = (): number[] => [1_000, 2_000, 4_000, 8_000, 30_000];
