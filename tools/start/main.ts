/** The service runs in this process, and the bundler in one that ends with it. */
import { DEVELOPMENT_PLAIN_BRAND, LOCAL_SERVICE_PORT } from '@/settings/development';
import { SEEDED_MEMBER, startService } from '@/tools/service';
import { WELCOME } from '@/tools/service/announcements';
import { SEEDED_USERS } from '@/tools/service/plain';
import { errorMessage } from '@/utils/common/check';
import { startBundler } from './bundler';

const PARENT_CHECK_MS = 500;

function fail(message: string): never {
  console.error(message);
  process.exit(1);
}

/** A killed npm cannot pass the signal on. Its script starts this with `exec`, so no shell stands between. */
function endWithParent(): void {
  const parent = process.ppid;
  // The system gives an orphaned process a new parent, so a changed id means that the old one is
  // gone. This exit also cuts the channel to the bundler's process, which ends itself on that.
  setInterval(() => process.ppid === parent || process.exit(1), PARENT_CHECK_MS);
}

function startServiceOnFreePort() {
  const log = (line: string) => console.log(line);
  return startService({ port: LOCAL_SERVICE_PORT, log }).catch((error: NodeJS.ErrnoException) => {
    // Only a port that is taken leads to the second try, where port 0 lets the system choose a
    // free one. Other errors go on to the handler of `main`.
    if (error.code !== 'EADDRINUSE') throw error;
    return startService({ port: 0, log });
  });
}

function greet(address: string): void {
  const { username, password, email } = SEEDED_MEMBER;
  console.log(`The app:     ${address} (the first load takes a moment)`);
  console.log(`An account:  ${username}, password ${password}, e-mail ${email}`);
  // The leading slash replaces whatever path and query the address has, and keeps its host and
  // port.
  const door = new URL(`/?brand=${DEVELOPMENT_PLAIN_BRAND}`, address).href;
  console.log(`As a brand without member sign-in: ${door} (the tab keeps that brand)`);
  console.log(`It signs in by itself; "&account=" chooses among ${Object.keys(SEEDED_USERS).join(', ')}.`);
  console.log('Mailed codes and errors appear here; "npm start -- --verbose" shows everything. Ctrl-C ends it.\n');
}

async function main(): Promise<void> {
  endWithParent();
  // The service must be up before the bundler starts, because its port may not be the usual one
  // and is handed to the bundler through `servicePort`.
  const service = await startServiceOnFreePort();
  service.state.announcements.publish(WELCOME);
  startBundler({
    firstPort: process.env['PORT'] ?? '8081',
    servicePort: new URL(service.origin).port,
    isVerbose: process.argv.includes('--verbose'),
    onListening: greet,
    // Any end of the bundler counts as a failure, even one with code 0, and stops this process
    // with code 1.
    onEnd: (how) => fail(`The bundler has ended (${how}), and the local service with it.`),
  });
}

main().catch((error: unknown) => fail(`The local service cannot start: ${errorMessage(error)}`));
