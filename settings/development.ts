/**
 * The browser build talks to the local service only. Requests to any host become
 * requests to `<service>/@host/<host>/<path>`, so nothing leaves the machine.
 */
export const LOCAL_SERVICE_PORT = 8790;
export const DEVELOPMENT_ORIGINS = ['https://api-1.veltrane.test', 'https://api-2.veltrane.test'] as const;

/** The local service's brand without members, which the browser build becomes at `/?brand=plain`, and its account. */
export const DEVELOPMENT_PLAIN_BRAND = 'plain';
export const DEVELOPMENT_PLAIN_ACCOUNT = { username: 'plain', password: 'Plain2026' } as const;

/** The backend's paths by route key, as the native part of a browser build names them. */
export const DEVELOPMENT_ROUTES = {
  a: '/api/client/auth/anonymous',
  b: '/api/client/auth/refresh',
  c: '/api/client/auth/login',
  d: '/api/client/auth/logout',
  e: '/api/client/account/upgrade',
  f: '/api/client/nodes',
  g: '/api/client/devices/kick',
  h: '/api/client/session/state',
  i: '/api/client/push-token',
  j: '/api/client/node-manifest',
  k: '/api/client/my-ip',
  l: '/api/client/reserved',
  m: '/api/client/tier',
  n: '/api/client/log-reports',
  o: '/api/client/connectivity-reports',
  p: '/api/client/connection/connect',
  q: '/api/client/connection/disconnect',
  s: '/api/client/connection/heartbeat',
  t: '/api/client/user',
  u: '/api/client/version-check',
  v: '/api/client/account/password',
} as const;

/** Public halves of the local service's signing keys, named as the native part names them. */
export const DEVELOPMENT_DISCOVERY_KEYS = {
  'veltrane:dev-1:signing-1': 'f1e967233746dc304ade8d4e704241fb179d4925c811d6ead7edfc4d1f357e8a',
  'veltrane:dev-1:signing-2': '3b06a6a3689d2b6fc00d366bc2afd56e86d7de37170ca58ff2560934b72b886e',
  'plain:dev-1:signing-1': 'f1e967233746dc304ade8d4e704241fb179d4925c811d6ead7edfc4d1f357e8a',
  'plain:dev-1:signing-2': '3b06a6a3689d2b6fc00d366bc2afd56e86d7de37170ca58ff2560934b72b886e',
} as const;
export const DEVELOPMENT_MANIFEST_HOSTS = ['manifest.veltrane.test'] as const;
