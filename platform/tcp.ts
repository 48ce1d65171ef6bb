import TcpSocket from 'react-native-tcp-socket';

export interface TcpSocketLike {
  on(event: 'connect' | 'timeout' | 'close', listener: () => void): void;
  on(event: 'error', listener: (error: Error) => void): void;
  destroy(): void;
}

/**
 * Opens a raw TCP connection; null where the platform has none. The library makes two attempts
 * at a time: a third waits for one of them, and its time-out starts only then.
 */
export const openTcp: ((host: string, port: number, timeoutMs: number) => TcpSocketLike) | null = (
  host,
  port,
  timeoutMs,
) => {
  const socket = TcpSocket.createConnection({ host, port, connectTimeout: timeoutMs }, () => undefined);
  return {
    // The library tells an error as a bare text.
    on: (event: string, listener: (error: Error) => void) =>
      void socket.on(event as 'error', (reason: unknown) =>
        listener(reason instanceof Error ? reason : new Error(String(reason))),
      ),
    // Told to end a connection that it has not yet begun, the library's native part crashes the
    // app. An attempt under way ends by its own time-out.
    destroy: () => void (socket.pending ? socket.once('connect', () => socket.destroy()) : socket.destroy()),
  };
};
