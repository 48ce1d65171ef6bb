import { BUILT_IN_BRAND_ID } from '@/settings/backend';
import { DEVELOPMENT_ROUTES } from '@/settings/development';
import { refusal, type Reply, type ServiceRequest } from './exchange';

/** The app asks these as it would ask a stranger, without saying who it is. */
const OPEN_PATHS: readonly string[] = [DEVELOPMENT_ROUTES.j, DEVELOPMENT_ROUTES.k];

function wrongHeader({ header, bytes }: ServiceRequest): string | null {
  if (header('x-brand') !== BUILT_IN_BRAND_ID) return 'x-brand';
  if (!header('x-app-version')) return 'x-app-version';
  if (header('x-platform') !== 'android') return 'x-platform';
  if (header('x-app-env') === 'prod') return 'x-app-env';
  if (bytes.length > 0 && header('content-type') !== 'application/json') return 'content-type';
  return null;
}

/** Turns away a request that does not say which app sends it, or what its body is. */
export function refuseWrongHeaders(request: ServiceRequest): Reply | null {
  const { path } = request;
  const header = path.startsWith('/api/') && !OPEN_PATHS.includes(path) ? wrongHeader(request) : null;
  return header ? refusal('VALIDATION_FAILED', { header }) : null;
}
