import type { JsonRecord } from '@/utils/common/check';
import { never, wait } from './delivery';
import { refusal, type Answer, type BodyFlow, type Reply, type ServiceRequest, type TransportFault } from './exchange';
import type { World } from './world';

export interface Fault {
  /** How many requests it strikes; all of them when absent. */
  times?: number;
  /** Strikes only the requests that come this way. */
  way?: 'direct' | 'tunnel' | { leg: string };
  /** Strikes only the requests that pass this test. */
  when?: (request: ServiceRequest) => boolean;

  /** The service does its work first, and the fault strikes only the reply. */
  after?: boolean;
  /** Waits so long before anything else happens. Alone it makes a right answer late, also one that nobody waits for. */
  delayMs?: number;
  /** Waits for this, too, as a test does that must get something done in between. */
  heldUntil?: Promise<unknown>;
  /** No reply comes; with "stall" no failure either. */
  transport?: TransportFault | 'stall';
  /** Refuses with this error code, as the service itself would, with `data` beside it. */
  refuse?: string;
  data?: JsonRecord;
  /** Any other reply; with `refuse` it replaces the refusal's own status. */
  status?: number;
  headers?: Record<string, string>;
  body?: Reply['body'];
  /** Sends the app on to this address. */
  redirectTo?: string;
  /** How the body comes, of the right answer or of the fault's own. */
  flow?: BodyFlow;
}

function comesBy(wanted: Fault['way'], { way }: ServiceRequest): boolean {
  if (typeof wanted === 'object') return way?.leg === wanted.leg;
  return wanted === undefined || wanted === (way ? 'tunnel' : 'direct');
}

/** The reply that a fault gives in place of the right one, if it gives any. */
function replyOf({ redirectTo, refuse, data, status, headers, body }: Fault): Reply | null {
  if (redirectTo) return { status: 302, headers: { location: redirectTo } };
  if (refuse) {
    const refused = refusal(refuse, data, headers);
    return { ...refused, status: status ?? refused.status };
  }
  if (status === undefined && body === undefined) return null;
  return { status: status ?? 200, ...(headers && { headers }), ...(body !== undefined && { body }) };
}

type RequestTest = (request: ServiceRequest) => boolean;

export function createFaults({ setTimer }: World, meantBy: (where: string) => RequestTest) {
  let active: { strikes: RequestTest; fault: Fault; left: number }[] = [];

  return {
    /** Switches a fault on; the newest that means a request wins. Returns what switches it off. */
    set(where: string, fault: Fault): () => void {
      const isMeant = meantBy(where);
      const { way, when = () => true, times = Infinity } = fault;
      const strikes: RequestTest = (request) => isMeant(request) && comesBy(way, request) && when(request);
      const entry = { strikes, fault, left: times };
      active = [entry, ...active];
      return () => void (active = active.filter((one) => one !== entry));
    },

    clear(): void {
      active = [];
    },

    /** The right answer, or what the newest fault that means this request makes of it. */
    async strike(request: ServiceRequest, rightAnswer: Answer): ReturnType<Answer> {
      const entry = active.find((one) => one.left > 0 && one.strikes(request));
      if (!entry) return rightAnswer(request);
      entry.left -= 1;
      const { after, delayMs, heldUntil, transport, flow } = entry.fault;
      const done = after ? await rightAnswer(request) : null;
      if (delayMs) await wait(delayMs, setTimer);
      await heldUntil;
      if (transport) return transport === 'stall' ? never() : transport;
      const answer = replyOf(entry.fault) ?? done ?? (await rightAnswer(request));
      return flow && typeof answer !== 'string' ? { ...answer, flow } : answer;
    },
  };
}
