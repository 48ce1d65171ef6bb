/*
 * Encodes replies for the wire and hands their bytes out whole, slowly or broken off, as a flow
 * demands. Every wait in here goes through untilAborted, so giving up a request ends it with a
 * rejection, while a deliberate break-off is reported as false.
 */
import type { BodyFlow, Reply } from './exchange';
import type { World } from './world';

const TRICKLE_PIECES = 10;

function encodeBody(body: Reply['body'] = ''): [type: string, bytes: Uint8Array] {
  // Text and byte views must be told apart before the last line, which would turn either into
  // JSON.
  if (typeof body === 'string') return ['text/plain; charset=utf-8', Buffer.from(body)];
  if (ArrayBuffer.isView(body)) return ['application/octet-stream', body as Uint8Array];
  return ['application/json', Buffer.from(JSON.stringify(body))];
}

/** The headers and bytes in which a reply travels. */
export function encodeReply({ status, headers = {}, body }: Reply, method: string) {
  const [type, bytes] = encodeBody(body);
  // Statuses 204 and 304 get neither content headers nor bytes. A HEAD request still gets the
  // length that the body would have, but no bytes.
  const hasContent = status !== 204 && status !== 304;
  const all: Record<string, string> = hasContent ? { 'content-type': type, 'content-length': `${bytes.length}` } : {};
  // Lower-casing lets a reply's own "Content-Type" replace the default instead of standing beside
  // it.
  for (const [name, value] of Object.entries(headers)) all[name.toLowerCase()] = value;
  return { headers: all, bytes: hasContent && method !== 'HEAD' ? bytes : new Uint8Array() };
}

/** Settles like the work, or rejects as soon as the request is given up. */
export function untilAborted<Value>(work: Promise<Value>, signal: AbortSignal): Promise<Value> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(new Error('aborted'));
    // A signal that has already aborted fires no further event, so it has to be checked by hand.
    if (signal.aborted) abort();
    signal.addEventListener('abort', abort);
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort));
  });
}

export const never = (): Promise<never> => new Promise(() => undefined);

export function wait(ms: number, setTimer: World['setTimer'], signal = new AbortController().signal): Promise<void> {
  let timer: ReturnType<typeof setTimer>;
  const passed = new Promise<void>((resolve) => void (timer = setTimer(resolve, ms)));
  // Clears the timer on an abort too, so that none is left running.
  return untilAborted(passed, signal).finally(() => clearTimeout(timer));
}

interface Outlet {
  signal: AbortSignal;
  setTimer: World['setTimer'];
  write?(piece: Uint8Array): Promise<unknown>;
}

/** Hands a body over in the pieces and at the pace of its flow. False when it broke off. */
export async function pourBody(bytes: Uint8Array, flow: BodyFlow, { signal, setTimer, write }: Outlet): Promise<boolean> {
  if (typeof flow === 'string') {
    // The first half, rounded down: 2 of 5 bytes.
    await write?.(bytes.subarray(0, bytes.length >> 1));
    return flow === 'stalled' ? untilAborted(never(), signal) : false;
  }
  // Neighbouring pieces share a boundary, so no byte is lost or doubled. With 25 bytes the ends
  // fall at 2, 5, 7, 10 and so on up to 25; a body under 10 bytes has some empty pieces.
  const endOf = (piece: number) => Math.floor((bytes.length * piece) / TRICKLE_PIECES);
  for (let piece = 0; piece < TRICKLE_PIECES; piece += 1) {
    await wait(flow.trickleMs / TRICKLE_PIECES, setTimer, signal);
    await write?.(bytes.subarray(endOf(piece), endOf(piece + 1)));
  }
  return true;
}
