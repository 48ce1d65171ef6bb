import { memberErrorMessage } from '@/utils/member-api';

export const USERNAME_MIN_LENGTH = 4;
export const USERNAME_MAX_LENGTH = 20;
export const USERNAME_INVALID_MESSAGE = memberErrorMessage('USERNAME_INVALID', 0);

type UsernameFault = 'USERNAME_REQUIRED' | 'USERNAME_INVALID';

const USERNAME = new RegExp(`^[A-Za-z1-9][A-Za-z0-9]{${USERNAME_MIN_LENGTH - 1},${USERNAME_MAX_LENGTH - 1}}$`);

/** Names what is wrong with a user name, or null. `memberErrorMessage` has the text for it. */
export function validateUsername(name: string): UsernameFault | null {
  if (name === '') return 'USERNAME_REQUIRED';
  return USERNAME.test(name) ? null : 'USERNAME_INVALID';
}

/** The form in which two spellings of one name are equal. */
export function normalizeUsername(name: string): string {
  return name.toLowerCase();
}
