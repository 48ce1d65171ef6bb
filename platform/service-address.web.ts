import { LOCAL_SERVICE_PORT } from '@/settings/development';

/** The bundler writes the value in. `npm start` sets it, as the usual port may be taken. */
declare const process: { env: { EXPO_PUBLIC_SERVICE_PORT?: string } };

function servicePort(): string | number {
  // A test names its own service.
  const { veltraneServiceOrigin: chosen } = globalThis as { veltraneServiceOrigin?: string };
  return chosen ? new URL(chosen).port : (process.env.EXPO_PUBLIC_SERVICE_PORT ?? LOCAL_SERVICE_PORT);
}

/**
 * A browser keeps six connections to an origin, so a few stalled hosts would hold up all others
 * if they shared one. Every name under "localhost" leads to this machine.
 */
export function servicePrefix(hostname: string): string {
  return `http://${hostname.replace(/[^a-z\d.-]/g, '-')}.localhost:${servicePort()}/@host/`;
}

/** Where the local service plays an address, so that nothing leaves the machine. */
export function playedAddress(url: string): string {
  const { host, hostname, pathname, search } = new URL(url);
  return `${servicePrefix(hostname)}${host}${pathname}${search}`;
}
