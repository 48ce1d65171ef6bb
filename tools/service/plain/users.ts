import { DEVELOPMENT_PLAIN_ACCOUNT } from '@/settings/development';
import { hashPassword } from '../passwords';

/** An account of a brand without members. Tests may change any of it. */
export interface User {
  id: number;
  username: string;
  /** Null for an anonymous account. */
  passwordHash: string | null;
  /** Of the device for which an anonymous account was made. */
  fingerprint: string | null;
  status: 'active' | 'missing' | 'suspended' | 'banned';
  tierName: string;
  canAccessVless: boolean;
  /** How many devices may be connected at once. */
  maxDevices: number;
  /** For the three limits, 0 means none. */
  speedLimitMbps: number;
  dailyTrafficMb: number;
  sessionDurationMinutes: number;
  usedTrafficMb: number;
  pushToken: string | null;
  configVersion: number;
}

const ORDINARY: Omit<User, 'id' | 'username'> = {
  passwordHash: null,
  fingerprint: null,
  status: 'active',
  tierName: '標準會員',
  canAccessVless: true,
  maxDevices: 2,
  speedLimitMbps: 0,
  dailyTrafficMb: 0,
  sessionDurationMinutes: 0,
  usedTrafficMb: 0,
  pushToken: null,
  configVersion: 1,
};

/** The accounts that every service starts with. They share one password. */
export const SEEDED_USERS = {
  [DEVELOPMENT_PLAIN_ACCOUNT.username]: { tierName: '高級會員' },
  daily: { tierName: '每日流量', dailyTrafficMb: 500, speedLimitMbps: 20 },
  timed: { tierName: '限時體驗', sessionDurationMinutes: 30 },
  basic: { tierName: '基本會員', canAccessVless: false },
} satisfies Record<string, Partial<User>>;

export type SeededUser = keyof typeof SEEDED_USERS;

/** Hashing is slow by design, and every test starts a service. */
const SEEDED_HASH = hashPassword(DEVELOPMENT_PLAIN_ACCOUNT.password);

export function createUsers() {
  const all: User[] = [];
  const find = (name: string) => all.find(({ username }) => username.toLowerCase() === name.toLowerCase());

  function add(fields: Partial<User>): User {
    const id = 9001 + all.length;
    const user = { id, username: `guest-${id}`, ...ORDINARY, ...fields };
    all.push(user);
    return user;
  }

  for (const [username, plan] of Object.entries(SEEDED_USERS)) add({ username, passwordHash: SEEDED_HASH, ...plan });

  return {
    add,
    find,
    ofFingerprint: (fingerprint: string) => all.find((user) => user.fingerprint === fingerprint),

    named(username: string): User {
      const user = find(username);
      if (!user) throw new Error(`no user is named ${username}`);
      return user;
    },
  };
}

export type Users = ReturnType<typeof createUsers>;
