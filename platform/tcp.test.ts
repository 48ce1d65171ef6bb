import { EventEmitter } from 'node:events';
import { openTcp } from './tcp';

const mockSocket = Object.assign(new EventEmitter(), { pending: true, destroy: jest.fn() });
jest.mock('react-native-tcp-socket', () => ({ createConnection: () => mockSocket }));

test('a connection is ended only once it stands', () => {
  const connection = openTcp?.('203.0.113.9', 443, 5_000);
  connection?.destroy();
  expect(mockSocket.destroy).not.toHaveBeenCalled();
  mockSocket.pending = false;
  mockSocket.emit('connect');
  expect(mockSocket.destroy).toHaveBeenCalledTimes(1);
});
