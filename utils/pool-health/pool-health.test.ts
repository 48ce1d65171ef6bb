/*
 * Sends two challenges through the real reporting code to a played backend and checks the events
 * it received. Fake timers let the test drive the background requests to their end.
 */
import { playPlainUser } from '@/tests/fixtures/plain-user';
import { bindPoolHealthNode, reportPoolHealthBotChallengeDetected } from '.';

jest.mock('@/utils/logger', () => ({ logApp: jest.fn() }));

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

test("the backend takes a challenge, of the tunnel's node unless another is named", async () => {
  const { plain } = await playPlainUser();
  const challenge = { pool: 'google-egress', target: 'a.test', challengeType: 'captcha', httpStatus: 429, bodyBytes: 9 };
  bindPoolHealthNode(201);
  // Names no node and so falls back to 201; its address of 600 characters must arrive cut to 512.
  reportPoolHealthBotChallengeDetected({ ...challenge, finalUrl: 'x'.repeat(600) });
  reportPoolHealthBotChallengeDetected({ ...challenge, nodeId: 202, finalUrl: null });
  await jest.advanceTimersByTimeAsync(1_000);
  // The array must hold exactly these two events in this order, though each may have further
  // fields.
  expect(plain.healthEvents).toMatchObject([
    { ...challenge, event: 'bot_challenge_detected', nodeId: 201, finalUrl: 'x'.repeat(512), carrier: 'unknown' },
    { nodeId: 202, finalUrl: null },
  ]);
});
