/*
 * Turns route names such as `GET /a/:id` into patterns once, then hands each request to the first
 * one that fits in method and path, or gives null.
 */
import type { Reply, Routes, ServiceRequest } from './exchange';

/** Finds the handler for a request; the parts that its path leaves open become its parameters. */
export function createRouter(routes: Routes): (request: ServiceRequest) => Promise<Reply> | Reply | null {
  const table = Object.entries(routes).map(([name, handle]) => {
    const [method, path = ''] = name.split(' ');
    // `/a/:id` becomes `^/a/(?<id>[^/]+)$`, so a parameter spans exactly one path segment.
    return { method, handle, pattern: new RegExp(`^${path.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`) };
  });
  return (request) => {
    for (const { method, handle, pattern } of table) {
      const match = method === request.method ? pattern.exec(request.path) : null;
      if (!match) continue;
      // Decoding comes after matching, so an encoded slash stays inside its parameter.
      const params = Object.entries(match.groups ?? {}).map(([name, text]) => [name, decodeURIComponent(text)]);
      return handle({ ...request, params: Object.fromEntries(params) as Record<string, string> });
    }
    return null;
  };
}
