/*
 * Keeps one membership record per account and derives from it the subscription status, the period
 * quota and the free traffic. The record is made on first use and handed out live, so whatever
 * extend, useUpQuota or a test writes shows in the next route call. Status is not stored but
 * worked out from validUntil and the clock, so moving the clock forward ends a subscription
 * without a write. The routes only read; changes come through the returned functions or the record
 * itself.
 */
import { randomUUID } from 'node:crypto';
import type { Account, Devices } from './devices';
import { pageOf, success, type Routes } from './exchange';
import { DAY, isoTime, type World } from './world';

/**
 * Decimal, not 1024-based: the quota is 150,000,000,000 bytes.
 */
const GB = 1_000_000_000;
const PERIOD_QUOTA_BYTES = 150 * GB;

export interface FreeTraffic {
  promoCode: string;
  grantedMb: number;
  usedMb: number;
  createdAt: number;
  validUntil: number;
}

/** One change to the subscription, as the history lists it. */
interface Grant {
  grantId: string;
  sourceType: 'PURCHASE' | 'MANUAL';
  productId?: string;
  duration: { unit: string; count: number };
  grantedAt: string;
  /**
   * The end as it stood right after this grant; later grants do not rewrite it.
   */
  validUntilAfterGrant: string;
  status: 'APPLIED' | 'REVOKED';
  payment?: { amount: string; currencyCode: string; paymentMethod: string; paidAt: string };
}

/** What an account is entitled to. Tests may change any of it. */
interface Membership {
  /** End of the subscription; null for a member who never had one. */
  validUntil: number | null;
  subscriptionVersion: number;
  usedBytes: number;
  periodEndsAt: number;
  resetCount: number;
  freeTraffic: FreeTraffic[];
  /** Newest first. */
  history: Grant[];
}

/**
 * With 1000 granted and 400 used, 600 remain until validUntil and 0 from that very millisecond on.
 * Use beyond the grant also gives 0, so one overdrawn entry cannot eat into the others when they
 * are summed.
 */
export function remainingMb({ grantedMb, usedMb, validUntil }: FreeTraffic, now: number): number {
  return validUntil > now ? Math.max(0, grantedMb - usedMb) : 0;
}

/** Subscriptions, period quotas, and what is left of free traffic. */
export function createMemberships({ now }: World, devices: Devices) {
  // Keyed by the account object itself, not by an id: a copy of an account would get a separate,
  // empty membership.
  const memberships = new Map<Account, Membership>();

  function of(account: Account): Membership {
    const known = memberships.get(account);
    if (known) return known;
    const fresh = {
      validUntil: null,
      subscriptionVersion: 0,
      usedBytes: 0,
      periodEndsAt: now() + 30 * DAY,
      resetCount: 0,
      freeTraffic: [],
      history: [],
    };
    memberships.set(account, fresh);
    return fresh;
  }

  function statusOf({ validUntil }: Membership): 'ACTIVE' | 'EXPIRED' | 'NO_SUBSCRIPTION' {
    // Null has to be told apart first, because a member who never subscribed is not an expired
    // one.
    if (validUntil === null) return 'NO_SUBSCRIPTION';
    return validUntil > now() ? 'ACTIVE' : 'EXPIRED';
  }

  /** Adds days to the subscription and writes them into its history. */
  function extend(account: Account, days: number, source: Pick<Grant, 'sourceType' | 'productId' | 'payment'>): Grant {
    const membership = of(account);
    // Days are added to the later of now and the current end. With 10 days left, a 30-day grant
    // ends in 40 days; after a lapse, or with null, it ends 30 days from now, so lost time is not
    // charged.
    membership.validUntil = Math.max(now(), membership.validUntil ?? 0) + days * DAY;
    membership.subscriptionVersion += 1;
    const grant: Grant = {
      grantId: randomUUID(),
      ...source,
      duration: { unit: 'DAY', count: days },
      grantedAt: isoTime(now()),
      validUntilAfterGrant: isoTime(membership.validUntil),
      status: 'APPLIED',
    };
    // Put in front to keep the newest-first order, in which the history route pages through it.
    membership.history.unshift(grant);
    return grant;
  }

  const totalRemainingMb = (membership: Membership) =>
    membership.freeTraffic.reduce((total, traffic) => total + remainingMb(traffic, now()), 0);

  /** Whether the member may have tunnels at all, through a plan or through free traffic. */
  const isEntitled = (membership: Membership) =>
    statusOf(membership) === 'ACTIVE' || totalRemainingMb(membership) > 0;

  // Stays at 0 when a test sets usedBytes above the quota.
  const availableBytes = ({ usedBytes }: Membership) => Math.max(0, PERIOD_QUOTA_BYTES - usedBytes);

  /** Why the period quota may not be reset now; null when it may. */
  function resetObstacle(membership: Membership): string | null {
    // Comes before the quota check, so a lapsed member with nothing left hears about the
    // subscription. One who never subscribed gets the same code here.
    if (statusOf(membership) !== 'ACTIVE') return 'SUBSCRIPTION_EXPIRED';
    return availableBytes(membership) > 0 ? 'QUOTA_NOT_EXHAUSTED' : null;
  }

  function usageOf(membership: Membership) {
    const status = statusOf(membership);
    const reason = resetObstacle(membership);
    // Without a subscription there is no quota to describe, so the figures below are left out
    // altogether.
    if (status === 'NO_SUBSCRIPTION') return { quotaPolicy: '', dataStatus: 'AVAILABLE', reasons: [] };
    // Byte counts go out as decimal strings. Once the subscription has lapsed they are still sent,
    // but dataStatus turns to UNAVAILABLE and reasons carries the obstacle.
    return {
      quotaPolicy: 'ACCOUNT_PERIOD_QUOTA_V1',
      availableBytes: String(availableBytes(membership)),
      accountUsedBytes: String(membership.usedBytes),
      baseQuotaBytes: String(PERIOD_QUOTA_BYTES),
      quotaValidUntil: isoTime(membership.periodEndsAt),
      nextRefreshAt: isoTime(membership.periodEndsAt),
      dataStatus: status === 'ACTIVE' ? 'AVAILABLE' : 'UNAVAILABLE',
      reasons: status === 'ACTIVE' ? [] : [reason],
      resetEligibility: reason ? { eligible: false, reason } : { eligible: true },
      resetCount: membership.resetCount,
      nextResetPolicy: { periodQuotaBytes: String(PERIOD_QUOTA_BYTES) },
    };
  }

  const routes: Routes = {
    'GET /api/v1/me/subscription': devices.member((_, { account }) => {
      const membership = of(account);
      // Free traffic does not show in this answer. A member who has nothing else gets
      // paidVpnAccessEnabled false, although isEntitled would say true.
      const status = statusOf(membership);
      return success({
        status,
        validUntil: membership.validUntil === null ? null : isoTime(membership.validUntil),
        subscriptionVersion: membership.subscriptionVersion,
        dataStatus: 'AVAILABLE',
        paidVpnAccessEnabled: status === 'ACTIVE',
      });
    }),

    'GET /api/v1/me/subscription/usage': devices.member((_, { account }) => success(usageOf(of(account)))),

    'GET /api/v1/me/subscription/history': devices.member(({ query }, { account }) =>
      success({ ...pageOf(of(account).history, query), dataStatus: 'AVAILABLE' }),
    ),
  };

  return {
    routes,
    of,
    extend,
    totalRemainingMb,
    statusOf,
    isEntitled,
    availableBytes,
    resetObstacle,
    periodQuotaBytes: String(PERIOD_QUOTA_BYTES),
    // Leaves exactly 0 bytes available, so an active member may then reset the quota.
    useUpQuota: (account: Account) => void (of(account).usedBytes = PERIOD_QUOTA_BYTES),
  };
}

export type Memberships = ReturnType<typeof createMemberships>;
