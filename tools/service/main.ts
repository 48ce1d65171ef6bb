/*
 * Starts the local service on the development port and prints its address and the seeded sign-in,
 * or the reason why it could not start.
 */
import { LOCAL_SERVICE_PORT } from '@/settings/development';
import { errorMessage } from '@/utils/common/check';
import { SEEDED_MEMBER, startService } from './index';

const log = (line: string) => console.log(`[service] ${line}`);

startService({ port: LOCAL_SERVICE_PORT, log }).then(
  ({ origin }) => {
    log(`listens at ${origin}`);
    log(`sign in as "${SEEDED_MEMBER.username}" with the password "${SEEDED_MEMBER.password}"`);
  },
  (error: unknown) => {
    log(`cannot start: ${errorMessage(error)}`);
    // Unlike process.exit, this lets pending output finish before the process ends with 1.
    process.exitCode = 1;
  },
);
