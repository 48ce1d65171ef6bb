import type { Account } from '@/tools/service/devices';
import { createInternet } from '@/tools/service/internet';
import { DAY, type World } from '@/tools/service/world';
import { createClock } from './clock';

/** A service and its clock. Many purchases may be played on one, each by members of its own. */
export function createScene() {
  const clock = createClock(Date.UTC(2030, 0, 1));
  const world: World = { now: clock.now, setTimer: clock.setTimer, log: () => undefined };
  const service = createInternet(world);
  const { memberships } = service.state;
  let lastId = 8000;

  const renewPlan = (account: Account) =>
    void Object.assign(memberships.of(account), { validUntil: clock.now() + 90 * DAY, usedBytes: 0 });

  /** He has a running plan. Nobody asks for his password, which would take longer to hash than a purchase to play. */
  function newMember(username: string): Account {
    const account = { id: ++lastId, username, email: `${username}@veltrane.test`, passwordHash: '', tierName: '高级会员' };
    renewPlan(account);
    return account;
  }

  return { clock, world, service, newMember, renewPlan };
}

export type Scene = ReturnType<typeof createScene>;

/** All that is settled before a purchase begins. */
export interface Purchase {
  productId: 'MONTHLY' | 'YEARLY' | 'TRAFFIC_RESET';
  hasWebView: boolean;
  /** From the payment until the service has applied it. */
  applyMs: number;
  /** A hasty member tries again where a careful one follows the app to his orders, and he does not wait there. */
  isHasty: boolean;
}

/** One purchase of a member who comes back for more. */
export interface Errand extends Purchase {
  awayMs: number;
  /** What his app did meanwhile. One that "looks back in vain" starts anew, and cannot ask about the last purchase. */
  app: 'ran on' | 'starts anew' | 'looks back in vain';
  /** When he puts the phone away: once the app has told him, once the payment page has, or without having paid. */
  leaves: 'told' | 'with a receipt' | 'unpaid';
}
