import type { Devices } from './devices';
import { refusal, success, type Routes } from './exchange';
import { isoTime, type World } from './world';

export const ANNOUNCEMENT_ROUTE = 'GET /api/v1/announcements/current';

interface Wording {
  title: string;
  body: string;
}

interface Published extends Wording {
  id: number;
  revision: number;
  publishedAt: string;
  expiresAt: string | null;
}

/** What `npm start` publishes. A test's service has none until the test publishes one. */
export const WELCOME: Wording = {
  title: '欢迎使用 Veltrane',
  body: '点按首页的主按钮即可连接，我们会为你挑选最快的线路。\n\n遇到问题时，可以在「设置」里进行网络检测，或把日志上报给我们。',
};

/** The one current announcement, which every member may read until it expires. */
export function createAnnouncements({ now }: World, devices: Devices) {
  let current: Published | null = null;
  let lastId = 0;

  const routes: Routes = {
    [ANNOUNCEMENT_ROUTE]: devices.member(({ query }) => {
      if (query.get('platform') !== 'android') return refusal('VALIDATION_FAILED');
      const askedAt = now();
      const hasExpired = current?.expiresAt && Date.parse(current.expiresAt) <= askedAt;
      return success({ serverTime: isoTime(askedAt), announcement: hasExpired ? null : current });
    }),
  };

  return {
    routes,

    /** Takes the place of the one before, under a new id. Without `lifeMs` it never expires. */
    publish({ title, body }: Wording, lifeMs?: number): void {
      const expiresAt = lifeMs === undefined ? null : isoTime(now() + lifeMs);
      current = { id: ++lastId, revision: 1, title, body, publishedAt: isoTime(now()), expiresAt };
    },

    /** Corrects the current one, which keeps its id. */
    revise(change: Partial<Wording>): void {
      if (!current) throw new Error('there is no announcement to revise');
      current = { ...current, ...change, revision: current.revision + 1 };
    },

    withdraw(): void {
      current = null;
    },
  };
}
