import type { Account } from '@/tools/service/devices';
import type { Answer, Reply, ServiceRequest } from '@/tools/service/exchange';
import { isSettled, type Order } from '@/tools/service/shop/orders';
import { isoTime, MINUTE } from '@/tools/service/world';
import { asRecord, asText, parseJson, type JsonRecord } from '@/utils/common/check';
import { parseJwtPayload } from '@/utils/credentials/jwt/payload';
import { formatRedeemedAt } from '@/utils/plans/redeem/format';
import { CHECKOUT, ORDERS } from './router';
import type { Scene } from './scene';

const RECORD_KEY = /^(?:diz104|vpn456)\.(?:pending|tracked|attempts)\.m(\d+)$/;
export const RECORD_LIFE_MS = 30 * MINUTE;
const FINISHING_MS = 100;

/** Words by which a screen keeps a member from buying. */
const DOUBT = /可能已建立|尚未确认|待确认|处理中/;
const SUCCESS = /购买成功|重置完成|已于/;
const PAST = /\d{4}\/\d\d\/\d\d \d\d:\d\d/;

type Heard = Awaited<ReturnType<Answer>>;
const isWhole = (reply: Heard): reply is Reply => typeof reply !== 'string' && !reply.flow;
const isLookup = (path: string) => path.includes('/payment-orders/');
const isCreate = ({ method, path }: ServiceRequest) => method === 'POST' && path === '/api/v1/payment-orders';

const senderOf = ({ header }: ServiceRequest) =>
  parseJwtPayload(header('authorization')?.slice(7) ?? '')?.['memberAccountId'];
const names = (record: JsonRecord, { orderId, idempotencyKey }: Order) =>
  record['orderId'] === orderId || record['idempotencyKey'] === idempotencyKey;

interface Attempt {
  key: string;
  ownerId: number;
  beganAt: number;
  /** What its first request asked for; null until that has left. */
  asked: unknown;
  /** Requests to make its order that got no clear answer. */
  unanswered: number;
  /** The last answer was a no. */
  isRefused: boolean;
  sentAt: number;
  /** The phone's clock was set back since: its record begins its life anew when the app next reads it. */
  mayBeRevived: boolean;
  /** The phone's clock was set forward since, and its record is too old. */
  isOldToPhone: boolean;
}

/** Watches the phone's storage, its requests and its toasts, and holds them against the service's books. */
export function createJudge({ clock, service }: Scene, note: (text: string) => void) {
  const { shop } = service.state;
  const offences: string[] = [];
  const storedRecords = new Map<string, JsonRecord[]>();
  /** Oldest first, from the moment when their keys were stored. */
  const attempts: Attempt[] = [];
  const seenApplied = new Set<unknown>();
  const toldOfSuccess = new Set<Account>();
  let member: Account | null = null;
  const lastHeard = new Map<unknown, number>();
  let errandBeganAt = clock.now();
  let isLookupOpen = false;

  function offend(text: string): void {
    note(`OFFENCE: ${text}`);
    offences.push(text);
  }

  const recordsOf = (id: unknown) =>
    [...storedRecords].flatMap(([key, records]) => (key.endsWith(`.m${id}`) ? records : []));
  const recordsNaming = (order: Order) => recordsOf(order.account.id).filter((record) => names(record, order));
  /** Of the errand that he is on. */
  const paidOrders = (account: Account) =>
    shop.orders(account).filter(({ paidAt }) => paidAt !== null && paidAt >= errandBeganAt);

  /** The end of a request that a member began may still be written into his own record after he has left. */
  const isFinishing = (id: number) => clock.now() - (lastHeard.get(id) ?? 0) <= FINISHING_MS;

  function isReplaced({ idempotencyKey, account }: Order): boolean {
    const newer = attempts.slice(attempts.findIndex(({ key }) => key === idempotencyKey) + 1);
    return recordsOf(account.id).some((record) => newer.some(({ key }) => key === record['idempotencyKey']));
  }

  /** The paid orders that a record has to name. */
  const inSight = new Set<Order>();

  function checkSight(): void {
    for (const order of inSight) {
      if (recordsNaming(order).length > 0) continue;
      inSight.delete(order);
      if (!seenApplied.has(order.orderId) && !isReplaced(order)) offend(`no record names the paid order ${order.orderId}`);
    }
  }

  function checkOwner(record: JsonRecord, ownerId: number): void {
    const key = asText(record['idempotencyKey']);
    if (key && !attempts.some((one) => one.key === key)) {
      const unsent = { asked: null, unanswered: 0, isRefused: false, sentAt: 0 };
      attempts.push({ key, ownerId, beganAt: clock.now(), ...unsent, mayBeRevived: false, isOldToPhone: false });
    }
    const attempt = attempts.find((one) => one.key === key);
    const order = shop.orders().find(({ orderId }) => orderId === record['orderId']);
    if ((attempt && attempt.ownerId !== ownerId) || (order && order.account.id !== ownerId)) {
      offend("a member's record holds another's purchase");
    }
  }

  /** A plan is asked for under a new key only when the attempt before was refused, is done or can no longer be paid. */
  function isOver({ key, beganAt, isRefused, isOldToPhone }: Attempt): boolean {
    const order = shop.orders().find((one) => one.idempotencyKey === key);
    if (!order) return isRefused || isOldToPhone || clock.now() - beganAt > RECORD_LIFE_MS;
    return order.paidAt === null ? order.stage === 'expired' || isOldToPhone : order.paidAt < errandBeganAt;
  }

  /** Whether the books, or a request without an answer, bear a doubt out. */
  function mayDoubt(account: Account): boolean {
    const isOpen = (order: Order) => !isSettled(order) || order.createdAt >= errandBeganAt;
    const isLost = ({ unanswered, sentAt }: Attempt) => unanswered > 0 && clock.now() - sentAt <= RECORD_LIFE_MS;
    const isRevived = ({ key, mayBeRevived }: Attempt) =>
      mayBeRevived && recordsOf(account.id).some((record) => record['idempotencyKey'] === key);
    const own = attempts.filter(({ ownerId }) => ownerId === account.id);
    return isLookupOpen || shop.orders(account).some(isOpen) || own.some((one) => isLost(one) || isRevived(one));
  }

  /** What was applied of this errand; with a time in the text, the purchase of that time. */
  function isTrueSuccess(account: Account, text: string): boolean {
    const [time] = PAST.exec(text) ?? [];
    const applied = shop.orders(account).filter(({ stage }) => stage === 'applied');
    if (!time) return applied.some((order) => paidOrders(account).includes(order));
    return applied.some(({ grant }) => grant && formatRedeemedAt(isoTime(grant.at)) === time);
  }

  function checkCreate({ body }: ServiceRequest, senderId: unknown): void {
    const key = body['idempotencyKey'];
    const attempt = attempts.find((one) => one.key === key);
    if (!attempt || !recordsOf(senderId).some((record) => record['idempotencyKey'] === key)) {
      return offend('an order was asked for under a key that was not stored');
    }
    const asked = body['checkoutId'] ?? body['productId'];
    const rivals = attempts.filter((one) => one !== attempt && one.ownerId === senderId && one.asked === asked);
    if (!rivals.every(isOver)) offend('one attempt was sent under two keys');
    attempt.asked = asked;
    attempt.unanswered += 1;
    attempt.isRefused = false;
    attempt.sentAt = clock.now();
  }

  return {
    offences,
    paidOrders,
    recordsNaming,
    wasToldOfSuccess: (account: Account) => toldOfSuccess.has(account),
    signedIn: (account: Account) => void (member = account),

    errandBegins(account: Account): void {
      errandBeganAt = clock.now();
      toldOfSuccess.delete(account);
      // After so long the list of orders tells of them, and records may lapse.
      inSight.clear();
    },

    /** A text of the screen in front. */
    read(text: string): void {
      if (member && DOUBT.test(text) && !mayDoubt(member)) offend(`nothing is open, and the screen says: ${text}`);
    },

    /** The app has seen his order applied and has let go of it, whether or not it got to say so. */
    hasLetGo: (account: Account) =>
      paidOrders(account).some((order) => seenApplied.has(order.orderId) && !inSight.has(order)),

    touched(key: string, text: string | undefined): void {
      const ownerId = Number(RECORD_KEY.exec(key)?.[1]);
      if (!ownerId) return;
      if (ownerId !== member?.id && !isFinishing(ownerId)) offend("a member's records were touched under another's sign-in");
      const records = [parseJson(text ?? '[]')].flat().map(asRecord).filter((one) => one !== null);
      storedRecords.set(key, records);
      records.forEach((record) => checkOwner(record, ownerId));
      checkSight();
    },

    /** An order may come of a request that the app has given up. */
    mayStillLand: () =>
      attempts.some(
        ({ key, unanswered, sentAt }) =>
          unanswered > 0 && clock.now() - sentAt <= MINUTE && !shop.orders().some((one) => one.idempotencyKey === key),
      ),

    clockSet(byMs: number): void {
      for (const attempt of attempts) attempt[byMs < 0 ? 'mayBeRevived' : 'isOldToPhone'] = true;
      if (byMs > 0) inSight.clear();
    },

    /** `over` is where the member is when a payment page opens. */
    pageOpened(over: string | undefined): void {
      if (over !== CHECKOUT && over !== ORDERS) offend(`a payment page opens over ${over}`);
    },

    sent(request: ServiceRequest): void {
      const senderId = senderOf(request);
      const asked = shop.orders().find(({ orderId }) => request.path.endsWith(`/payment-orders/${orderId}`));
      if (asked && asked.account.id !== senderId) offend("a member's order was asked for as another");
      const attempt = attempts.find(({ key }) => request.path.endsWith(key));
      if (attempt && attempt.ownerId !== senderId) offend("a member's attempt was looked up as another");
      if (isCreate(request)) checkCreate(request, senderId);
      if (isLookup(request.path)) isLookupOpen = true;
      request.signal.addEventListener('abort', () => lastHeard.set(senderId, clock.now()));
    },

    heard(request: ServiceRequest, reply: Heard): void {
      lastHeard.set(senderOf(request), clock.now());
      if (!isWhole(reply)) return;
      const attempt = attempts.find(({ key }) => key === request.body['idempotencyKey']);
      if (attempt) attempt.isRefused = reply.status >= 400 && reply.status < 500;
      // Only a whole answer to a query by id settles an order.
      if (isCreate(request) || request.path.includes('by-attempt')) return;
      const order = asRecord(asRecord(reply.body)?.['data']);
      if (order?.['entitlementStatus'] === 'APPLIED') seenApplied.add(order['orderId']);
    },

    /** The app has had the time to act on the reply. */
    tookIn({ body, path }: ServiceRequest, reply: Heard): void {
      if (!isWhole(reply) || reply.status >= 500) return;
      const attempt = attempts.find(({ key }) => key === body['idempotencyKey']);
      if (attempt) attempt.unanswered -= 1;
      if (isLookup(path)) isLookupOpen = false;
    },

    listedAsDone: (orderId: number) => void seenApplied.add(orderId),

    paid(order: Order): void {
      if (paidOrders(order.account).length > 1) offend('a second order was paid');
      inSight.add(order);
      checkSight();
    },

    toasted(text: string, type: string): void {
      note(`toast: ${text}`);
      if (type === 'error' || !member || !SUCCESS.test(text)) return;
      if (!isTrueSuccess(member, text)) offend(`nothing was bought, and the app says: ${text}`);
      const [time] = PAST.exec(text) ?? [];
      if (!time || Date.parse(time) + MINUTE > errandBeganAt) toldOfSuccess.add(member);
    },
  };
}

export type Judge = ReturnType<typeof createJudge>;
