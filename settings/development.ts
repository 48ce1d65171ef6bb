/**
 * The browser build talks to the local service only. Requests to any host become
 * requests to `<service>/@host/<host>/<path>`, so nothing leaves the machine.
 */
export const LOCAL_SERVICE_PORT = 8790;
export const DEVELOPMENT_ORIGINS = ['https://api-1.veltrane.test', 'https://api-2.veltrane.test'] as const;
