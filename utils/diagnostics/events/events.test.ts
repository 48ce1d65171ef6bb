/*
 * Checks how the event bus behaves when its listeners change during an event, and that the
 * announcement stays silent just after a change of networks.
 */
import { reconnectManager } from '@/utils/reconnect-manager';
import { announceYoutubeStillBroken, emitDiagnosticEvent, subscribeDiagnosticEvent } from './index';

const EVENT = 'youtube_still_broken';

test('a listener that throws or leaves takes nothing from the others, and one that joins waits for the next', () => {
  const heard: string[] = [];
  const late = () => void heard.push('late');
  // Leaving works from inside because the listener runs at the emit, when both constants are set.
  // The second is still heard, since the bus goes through a copy.
  const leaveFirst = subscribeDiagnosticEvent(EVENT, () => {
    heard.push('first');
    leaveFirst();
    leaveSecond();
    subscribeDiagnosticEvent(EVENT, late);
    throw new Error('broken');
  });
  const leaveSecond = subscribeDiagnosticEvent(EVENT, () => void heard.push('second'));
  emitDiagnosticEvent(EVENT, {});
  expect(heard).toEqual(['first', 'second']);

  // Joins a second time with the same function. The set holds it once, so it is heard once and one
  // call removes it.
  const leaveLate = subscribeDiagnosticEvent(EVENT, late);
  emitDiagnosticEvent(EVENT, {});
  expect(heard).toEqual(['first', 'second', 'late']);
  leaveLate();
});

test('nothing is announced just after a change of networks', () => {
  const listener = jest.fn();
  subscribeDiagnosticEvent(EVENT, listener);
  // Holds for one call; the second announcement meets the real method and gets through.
  jest.spyOn(reconnectManager, 'isInNetworkHandoverGraceWindow').mockReturnValueOnce(true);
  announceYoutubeStillBroken('[PublicIP]', { source: 'public-ip-reach-gate', consecutiveFails: 2 });
  announceYoutubeStillBroken('[PublicIP]', { source: 'public-ip-reach-gate', consecutiveFails: 3 });
  expect(listener.mock.calls).toEqual([[{ source: 'public-ip-reach-gate', consecutiveFails: 3 }]]);
});
