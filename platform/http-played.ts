/** What a transport and the local service tell each other beside the request itself. No phone loads this. */
import { HttpFailure, type HttpFailureKind } from './http-core';

/** The tunnel that a request goes through, as the simulated engine tells it. */
export interface TunnelWay {
  leg: string;
  nodeAddress: string;
  /** False for a dead leg, an expired ticket or a denial, and while the tunnel is rebuilt or closed. */
  carries: boolean;
}

export const WAY_HEADER = 'x-tunnel-way';
/** Names the failure in a reply that stands for one. */
export const FAULT_HEADER = 'x-transport-fault';

/** A request's headers, and what its address and route would tell a real server. */
export function playedHeaders(url: string, headers: Record<string, string>, way: TunnelWay | null) {
  return {
    ...headers,
    ...(url.startsWith('http:') && { 'x-forwarded-proto': 'http' }),
    ...(way && { [WAY_HEADER]: encodeURIComponent(JSON.stringify(way)) }),
  };
}

const PHONE_WORDS = {
  dns: (host) => `Unable to resolve host "${host}": No address associated with hostname`,
  refused: (host) => `Failed to connect to ${host}`,
  timeout: () => 'timeout',
  reset: () => 'Connection reset',
  tls: () => 'Trust anchor for certification path not found.',
  redirect: () => "Redirect is not allowed when redirect mode is 'error'",
} satisfies Partial<Record<HttpFailureKind, (host: string) => string>>;

export type NamedFault = keyof typeof PHONE_WORDS;

const isNamedFault = (fault: string): fault is NamedFault => Object.hasOwn(PHONE_WORDS, fault);

/** The failure that the service names, in the words that a phone has for it. */
export function playedFailure(fault: string, host: string): HttpFailure {
  if (!isNamedFault(fault)) return new HttpFailure('network', 'unexpected end of stream');
  return new HttpFailure(fault, PHONE_WORDS[fault](host));
}
