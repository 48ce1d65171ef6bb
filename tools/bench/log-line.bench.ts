/** The script time of one log line, from the logger's call through the Android form of the files to the native call. */
import { files } from '@/platform/files';
import { logger } from '@/utils/logger';
import { linesOfOutage } from './engine-lines';
import { quickest } from './quickest';
import { verdict } from './verdict';

const LINES = 200;
const MAX_MS = 0.25;
const DAY_MS = 86_400_000;

const OUTAGE = linesOfOutage(0);
const REQUEST = { method: 'GET', url: 'https://api.example.test/api/v1/member/nodes', requestTime: 1, responseTime: 80 };

const LINE_KINDS: Record<string, (turn: number) => Promise<unknown>> = {
  'an error of the engine': (turn) => logger.logApp('error', OUTAGE[turn % OUTAGE.length] ?? ''),
  'a line with data': (turn) => logger.logApp('info', '[Reconnect] attempt', { attempt: turn, reason: 'network' }),
  // Each is followed by a look for old files.
  'a request': () => logger.logApi({ ...REQUEST, timestamp: new Date().toISOString(), statusCode: 200 }),
};

async function keepLogsOfAllDates(): Promise<void> {
  for (let age = 0; age < logger.maxLogFiles; age++) {
    const date = new Date(Date.now() - age * DAY_MS).toISOString().slice(0, 10);
    for (const kind of ['api', 'app']) await files.writeText('documents', `logs/${kind}-${date}.log`, '');
  }
}

async function run(): Promise<void> {
  for (const [title, write] of Object.entries(LINE_KINDS)) {
    await keepLogsOfAllDates();
    const { burst } = await quickest({
      burst: async () => {
        for (let turn = 0; turn < LINES; turn++) await write(turn);
      },
    });
    const ms = burst / LINES;
    console.log(`  ${title}: ${ms.toFixed(3)} ms a line ${verdict(ms, MAX_MS)}`);
  }
}

// The host build of Hermes says nothing of a rejection that nobody handles.
run().catch((error: unknown) => console.error('  FAILED:', error));
