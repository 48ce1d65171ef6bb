import { BUILT_IN_BRAND_ID } from '@/settings/backend';
import { DEVELOPMENT_ROUTES } from '@/settings/development';
import { refusal, type Reply, type Routes, type ServiceRequest } from './exchange';

/** The app asks these as it would ask a stranger, without saying who it is. */
const OPEN_PATHS: readonly string[] = [DEVELOPMENT_ROUTES.j, DEVELOPMENT_ROUTES.k];
const MEMBER_PATHS = /^\/api\/(v\d|connection)\//;

/** Each lane's own routes are closed to the other's brands. */
function isRightBrand({ header, method, path }: ServiceRequest, plainRoutes: Routes): boolean {
  const brand = header('x-brand');
  if (brand === BUILT_IN_BRAND_ID) return !(`${method} ${path}` in plainRoutes);
  return Boolean(brand) && !MEMBER_PATHS.test(path);
}

function wrongHeader(request: ServiceRequest, plainRoutes: Routes): string | null {
  const { header, bytes } = request;
  if (!isRightBrand(request, plainRoutes)) return 'x-brand';
  if (!header('x-app-version')) return 'x-app-version';
  if (header('x-platform') !== 'android') return 'x-platform';
  if (header('x-app-env') === 'prod') return 'x-app-env';
  if (bytes.length > 0 && header('content-type') !== 'application/json') return 'content-type';
  return null;
}

/** Turns away a request that does not say which app sends it, or what its body is. */
export function refuseWrongHeaders(request: ServiceRequest, plainRoutes: Routes): Reply | null {
  const { path } = request;
  const header = path.startsWith('/api/') && !OPEN_PATHS.includes(path) ? wrongHeader(request, plainRoutes) : null;
  return header ? refusal('VALIDATION_FAILED', { header }) : null;
}
