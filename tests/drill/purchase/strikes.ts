import type { Fault } from '@/tools/service/faults';
import { DAY } from '@/tools/service/world';
import type { Passage } from './phone';

/** The app gives a request up after 12 s. */
const LATE_MS = 9_000;
const TOO_LATE_MS = 20_000;
/** By then the app has given the request up, and has looked it up or sent it again. */
const LANDING_MS = 30_000;

/** What a strike can do at the moment when a request leaves. */
export interface Reach {
  fault(fault: Fault): void;
  /** Whether the service knows the request's key, and so gives it its order whatever else may hold. */
  hasOrder(): boolean;
  later(ms: number, work: () => void): void;
  tapAgain(): void;
  kill(): void;
  leaveFor(ms: number): void;
  lendPhone(): void;
  leavePage(): void;
  /** Sets the phone's clock wrong by so much. */
  setClock(errorMs: number): void;
}

type Strike = (reach: Reach) => Passage | void;

const onTheWire = (fault: Fault): Strike => (reach) => reach.fault(fault);

/** Each request of a purchase meets each of these. */
export const FAULTS = {
  'dropped before': onTheWire({ transport: 'drop' }),
  'dropped after': onTheWire({ transport: 'drop', after: true }),
  'broken body': onTheWire({ flow: 'broken' }),
  'answered late': onTheWire({ delayMs: LATE_MS, after: true }),
  'answered too late': onTheWire({ delayMs: TOO_LATE_MS, after: true }),
  'landing late': onTheWire({ delayMs: LANDING_MS }),
  '5xx before': onTheWire({ status: 503 }),
  '5xx after': onTheWire({ status: 502, after: true }),
  'tapped twice': ({ tapAgain, later }) => {
    later(0, tapAgain);
    return { worked: tapAgain };
  },
  'killed before': ({ kill }) => {
    kill();
    return { isLost: true };
  },
  'killed after': ({ kill }) => ({ worked: kill }),
} satisfies Record<string, Strike>;

const refused =
  (fault: Fault): Strike =>
  ({ hasOrder, fault: strike }) =>
    void (hasOrder() || strike(fault));

/** Clear words against an order. They strike only the requests that ask for one. */
export const REFUSALS = {
  'refused for its method': refused({ refuse: 'PAYMENT_METHOD_UNAVAILABLE' }),
  'refused for its price': refused({ refuse: 'PURCHASE_SNAPSHOT_INCOMPLETE' }),
  'refused for the plan': refused({ refuse: 'SUBSCRIPTION_EXPIRED' }),
  'refused as too many': refused({ refuse: 'ORDER_CREATE_RATE_LIMITED' }),
  'refused without a word': refused({ status: 429 }),
} satisfies Record<string, Strike>;

/** The mixes add these, each so soon after a request that it falls into the app's waits. */
export const EVENTS = {
  'killed while it stores the reply': ({ kill, later }) => ({ worked: () => later(46, kill) }),
  'a short trip': ({ leaveFor, later }) => later(20, () => leaveFor(30)),
  'a trip': ({ leaveFor, later }) => later(20, () => leaveFor(8_000)),
  'a long trip': ({ leaveFor, later }) => later(20, () => leaveFor(200_000)),
  'another member': ({ lendPhone, later }) => later(20, lendPhone),
  'leaves the page': ({ leavePage, later }) => later(20, leavePage),
  'clock back': ({ setClock, later }) => later(20, () => setClock(-2 * DAY)),
  'clock forward': ({ setClock, later }) => later(20, () => setClock(2 * DAY)),
  'clock right': ({ setClock, later }) => later(20, () => setClock(0)),
} satisfies Record<string, Strike>;

export const STRIKES: Record<StrikeName, Strike> = { ...FAULTS, ...REFUSALS, ...EVENTS };

export type StrikeName = keyof typeof FAULTS | keyof typeof REFUSALS | keyof typeof EVENTS;
