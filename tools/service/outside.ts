/*
 * Puts together the network that the app sees around it. The host groups register on one shared
 * stage, together with the backend, the mirrors and the admission host, and all work on the same
 * backend state. A request goes to the stage first, then to the node addresses of both sets of
 * nodes, and ends as a DNS failure when nobody takes it. Apart from that, isOwn tells the
 * service's own hosts from those outside.
 */
import { ADMISSION_HOST } from '@/platform/simulated/ticket';
import { DEVELOPMENT_MANIFEST_HOSTS, DEVELOPMENT_ORIGINS } from '@/settings/development';
import { ORIGIN_MIRRORS } from '@/settings/origins';
import type { createBackend } from './backend';
import type { Answer } from './exchange';
import { playConnectivityCheck } from './hosts/connectivity-check';
import { playDiagnosticHosts } from './hosts/diagnostic';
import { playIpEcho } from './hosts/ip-echo';
import { playPaymentPage } from './hosts/payment-page';
import { playPlainPages } from './hosts/plain-pages';
import { playPreflightHosts } from './hosts/preflight';
import { playReachHosts } from './hosts/reach';
import { playResolvers } from './hosts/resolvers';
import { playSites } from './hosts/sites';
import { createStage } from './hosts/stage';
import { playVideo } from './hosts/video';
import { PUBLISHED_API_ORIGINS } from './published';

/**
 * Hostnames only, without scheme or port, since they are compared with a request's host.
 */
const BACKEND_HOSTS = [...DEVELOPMENT_ORIGINS, ...PUBLISHED_API_ORIGINS].map((origin) => new URL(origin).hostname);

/** Plays every host that the app knows. Any other does not resolve. */
export function createOutside(backend: ReturnType<typeof createBackend>) {
  const { state } = backend;
  const stage = createStage(state);
  const mirrorHosts = Object.values(ORIGIN_MIRRORS).flatMap((urls) => urls.map((url) => new URL(url).hostname));
  stage.play(BACKEND_HOSTS, backend.answer);
  stage.play(mirrorHosts, () => ({ status: 200, body: state.published.text() }));
  stage.play(DEVELOPMENT_MANIFEST_HOSTS, state.discovery.answerManifest);
  stage.play(ADMISSION_HOST, state.tickets.answerAdmission);

  // Order matters where groups share a host: the stage asks the later registration first, unless
  // an earlier one names a path and the later one does not.
  playPlainPages(stage);
  playDiagnosticHosts(stage);
  playPaymentPage(stage);
  playReachHosts(stage);
  playVideo(stage);
  playPreflightHosts(stage);
  playSites(stage);
  const resolvers = playResolvers(stage);
  playIpEcho(stage);
  playConnectivityCheck(stage);

  // Only null passes a request on. A host that is played but has no matching path gets the stage's
  // 404 and never reaches the node probes.
  const answer: Answer = async (request) =>
    (await stage.answer(request)) ??
    (await state.nodes.answerProbe(request.host)) ??
    (await state.plain.nodes.answerProbe(request.host)) ??
    'dns';
  // Looks at the live list on each call, so a node that a test adds or removes changes sides at
  // once.
  const isNode = (host: string) =>
    state.nodes.list.some((node) => node.probeIp === host) || state.plain.nodes.at(host) !== undefined;
  /** The backend and the nodes are the service's own; all other hosts are outside it. */
  const isOwn = (host: string) => BACKEND_HOSTS.includes(host) || host === ADMISSION_HOST || isNode(host);

  return { answer, hosts: { resolvers }, isOwn };
}
