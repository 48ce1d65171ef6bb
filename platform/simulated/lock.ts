import type { BiometricKind, BiometricLevel, BiometricPrompt, Biometrics } from '../biometrics-types';
import type { KeptTexts } from './host';
import { keep } from './kept';

/** "ok" passes and "throws" breaks the prompt itself; any other text is the reason of a failure, such as "user_cancel". */
type LockAnswer = string;

interface Enrolment {
  level: BiometricLevel;
  kinds: readonly BiometricKind[];
}

const NO_LOCK: Enrolment = { level: 'none', kinds: [] };

/** The phone's own lock. Nothing is enrolled until somebody says so; after that every prompt passes by itself. */
export function createSimulatedLock(device: KeptTexts) {
  const enrolment = keep(device, 'veltrane.simulated.lock', NO_LOCK);
  let answers: (LockAnswer | Promise<LockAnswer>)[] = [];
  let prompts: BiometricPrompt[] = [];

  const biometrics: Biometrics = {
    enrolledLevel: async () => enrolment.now.level,
    kinds: async () => enrolment.now.kinds,
    async authenticate(prompt) {
      prompts.push(prompt);
      if (enrolment.now.level === 'none') return { success: false, error: 'not_enrolled' };
      const answer = (await answers.shift()) ?? 'ok';
      if (answer === 'throws') throw new Error('the prompt could not be shown');
      return answer === 'ok' ? { success: true } : { success: false, error: answer };
    },
  };

  const control = {
    enrol: (level: BiometricLevel = 'strong', kinds: readonly BiometricKind[] = ['fingerprint']): void =>
      enrolment.change({ level, kinds }),
    /** How the next prompts end, one each. A promise keeps its prompt open until it settles. */
    answerNext: (...next: typeof answers): void => void answers.push(...next),
    /** Those shown so far, oldest first. */
    prompts: (): readonly BiometricPrompt[] => prompts,
    reset(): void {
      enrolment.change(NO_LOCK);
      answers = [];
      prompts = [];
    },
  };

  return { biometrics, control };
}

export type LockControl = ReturnType<typeof createSimulatedLock>['control'];
