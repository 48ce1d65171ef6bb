import { randomInt } from 'node:crypto';
import { MINUTE, type World } from './world';

const CODE_LIFE_MS = 10 * MINUTE;
const RESEND_WAIT_MS = MINUTE;
const TRIES_PER_CODE = 5;

export type MailPurpose = 'register' | 'reset-password';

interface Mail {
  email: string;
  purpose: MailPurpose;
  code: string;
  sentAt: number;
  triesLeft: number;
}

/** The codes that the service mails. They go to the console instead, and are kept for tests. */
export function createMailbox({ now, log }: World) {
  const mails = new Map<string, Mail>();
  const keyOf = (purpose: MailPurpose, email: string) => `${purpose} ${email.toLowerCase()}`;

  return {
    /** How long the address must wait for its next code; 0 when it may have one now. */
    waitMs(purpose: MailPurpose, email: string): number {
      const last = mails.get(keyOf(purpose, email));
      return last ? Math.max(0, last.sentAt + RESEND_WAIT_MS - now()) : 0;
    },

    /** Sends a new code; an earlier one for the same purpose is void from now on. */
    send(purpose: MailPurpose, email: string): void {
      const code = String(randomInt(1_000_000)).padStart(6, '0');
      mails.set(keyOf(purpose, email), { email, purpose, code, sentAt: now(), triesLeft: TRIES_PER_CODE });
      log(`e-mail to ${email} (${purpose}): ${code}`);
    },

    /** Whether the code holds. One that holds is used up, and so is one guessed at too often. */
    redeem(purpose: MailPurpose, email: string, code: unknown): boolean {
      const key = keyOf(purpose, email);
      const mail = mails.get(key);
      if (!mail || mail.triesLeft === 0 || now() >= mail.sentAt + CODE_LIFE_MS) return false;
      mail.triesLeft = mail.code === code ? 0 : mail.triesLeft - 1;
      return mail.code === code;
    },

    /** The last code sent to the address, for tests; null before the first. */
    codeFor(email: string, purpose: MailPurpose = 'register'): string | null {
      return mails.get(keyOf(purpose, email))?.code ?? null;
    },
  };
}

export type Mailbox = ReturnType<typeof createMailbox>;
