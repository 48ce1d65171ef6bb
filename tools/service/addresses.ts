import type { ServiceRequest } from './exchange';

const ADDRESS = /^(?:([A-Z]+) )?(?:https?:\/\/)?([^/:?]+)?(?::(\d+))?(\/[^?]*)?(?:\?.*)?$/;

/**
 * Reads "POST /path", "/path", "https://host", "host:port" or "https://host/path". Without a port it means them
 * all; the query does not count. "*.domain" stands for all hosts under it, "/path*" for all paths that begin so.
 */
export function readAddress(address: string) {
  const parts = ADDRESS.exec(address);
  if (!parts) throw new Error(`"${address}" is no address of the local service`);
  const [, method, host, port, path] = parts;

  const meansHost = (asked: string) => !host || (host.startsWith('*.') ? asked.endsWith(host.slice(1)) : asked === host);
  const meansPath = (asked: string) => !path || (path.endsWith('*') ? asked.startsWith(path.slice(0, -1)) : asked === path);
  return {
    hasPath: path !== undefined,
    meansHost,
    means: (request: ServiceRequest) =>
      (!method || method === request.method) &&
      meansHost(request.host) &&
      (!port || Number(port) === request.port) &&
      meansPath(request.path),
  };
}
