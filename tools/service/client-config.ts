import { DEVELOPMENT_ROUTES } from '@/settings/development';
import type { JsonRecord } from '@/utils/common/check';
import { refusal, success, type Routes, type ServiceRequest } from './exchange';
import type { PlainLane } from './plain';

/** Small facts that the backend tells every client, signed in or not. Tests may change them. */
export function createClientConfig(plainNodes: PlainLane['nodes']) {
  /** What the version check answers. */
  const release: JsonRecord & { status: 'ok' | 'recommend_update' | 'force_update' } = {
    status: 'ok',
    latestVersion: '1.0.0',
  };
  /** Sites whose reach the app measures. */
  const contentReach = {
    version: 1,
    fiveSites: [{ label: 'docs', host: 'docs.veltrane.test', expectedBlocked: false }],
    livestreamReachSites: [
      { label: 'live-1', host: 'live-1.veltrane.test', expectedBlocked: false },
      { label: 'live-2', host: 'live-2.veltrane.test', expectedBlocked: false },
    ],
  };
  /** The phone, as the internet sees it without a tunnel. */
  const caller = { ip: '198.51.100.20' };

  /** The address from which a request comes. One that a tunnel can't carry has gone past it. */
  function callerIp({ way }: ServiceRequest): string {
    if (!way?.carries) return caller.ip;
    return plainNodes.at(way.nodeAddress)?.exitIp ?? way.nodeAddress;
  }

  const routes: Routes = {
    [`GET ${DEVELOPMENT_ROUTES.u}`]: ({ query, header }) => {
      const isOurs = [null, header('x-brand')].includes(query.get('brand'));
      return isOurs && query.get('platform') && query.get('version') ? success(release) : refusal('VALIDATION_FAILED');
    },
    'GET /api/client/content-reach-config': () => success(contentReach),
    [`GET ${DEVELOPMENT_ROUTES.k}`]: (request) => success({ ip: callerIp(request) }),
  };

  return { routes, release, contentReach, caller, callerIp };
}
