/*
 * Builds the part of a ticket that says how to reach one node: addresses, ports and credentials.
 * The version picks between two shapes: a single profile, or a list with one profile per protocol
 * beside settings for the whole node. Tokens, passwords and keys are drawn anew at each call and
 * nothing is kept here, so a caller that wants to give out the same ticket twice must hold on to
 * the result.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { writeToken, type TicketStub } from '@/platform/simulated/ticket';
import type { JsonRecord } from '@/utils/common/check';
import type { Node } from './nodes';
import { isoTime, SECOND } from './world';

/**
 * The 24 random bytes become 32 base64url characters, so two tokens made for the same stub still
 * differ.
 */
const newToken = (stub: TicketStub) => writeToken(stub, randomBytes(24).toString('base64url'));

/** Everything about a node that is the same for all its protocols. */
function nodeConfiguration({ nodeId }: Node): JsonRecord {
  return {
    nodeId,
    urltestUrl: 'https://connectivity.veltrane.test/generate_204',
    urltestConfig: { tolerance_ms: 50, interval_ms: 180_000, idle_timeout_s: 1800, interrupt_exist_connections: false },
    fallbackPriority: ['vless-reality', 'hysteria2', 'sk6-anytls', 'sk6-ws-cdn', 'sk6-direct'],
    fingerprintMap: { 'vless-reality': 'chrome', trojan: 'chrome', anytls: 'firefox' },
  };
}

function protocolProfiles({ nodeId, probeIp: server }: Node, stub: TicketStub, lifeMs: number): JsonRecord[] {
  // Called once per profile: each gets a token of its own, while all share the stub's expiry. The
  // life is divided without rounding, so 1,800,000 ms gives 1800, but a life that is not whole
  // seconds gives a fraction.
  const session = () => ({
    profileSession: { token: newToken(stub), expiresAt: isoTime(stub.expiresAt), ttlSeconds: lifeMs / SECOND },
  });
  const password = () => randomBytes(12).toString('base64url');
  const serverName = `node-${nodeId}.veltrane.test`;
  const cdn = `cdn-${nodeId}.veltrane.test`;
  return [
    { protocol: 'sk6-direct', server, serverPort: 8443, ...session() },
    {
      protocol: 'vless-reality',
      server,
      serverPort: 443,
      auth: { uuid: randomUUID() },
      publicParams: {
        flow: 'xtls-rprx-vision',
        serverName,
        publicKey: randomBytes(32).toString('base64url'),
        shortId: randomBytes(4).toString('hex'),
      },
      ...session(),
    },
    {
      protocol: 'trojan',
      server,
      serverPort: 2053,
      auth: { password: password() },
      publicParams: { serverName, alpn: ['h2', 'http/1.1'] },
      ...session(),
    },
    {
      protocol: 'hysteria2',
      server,
      serverPort: 2083,
      auth: { password: password(), obfuscationPassword: password() },
      publicParams: { serverName, alpn: ['h3'], obfuscationType: 'salamander' },
      productionVisible: true,
      productionProof: { exitIps: [server] },
      ...session(),
    },
    {
      protocol: 'sk6-anytls',
      server: serverName,
      serverPort: 2087,
      auth: { password: password() },
      publicParams: { serverName },
      innerEndpoint: { server, serverPort: 8443 },
      ...session(),
    },
    {
      protocol: 'sk6-ws-cdn',
      server: cdn,
      serverPort: 443,
      publicParams: { host: cdn, serverName: cdn, path: '/ws' },
      ...session(),
    },
  ];
}

/** What a ticket of version 2 or 3 tells of the way to its node, with fresh secrets. */
export function ticketContent(version: number, node: Node, stub: TicketStub, lifeMs: number): JsonRecord {
  if (version === 2) {
    // Here `expired` is the moment of expiry as the stub's plain number, not a flag; the other
    // shape gives that moment as ISO text.
    return {
      profile: { server: node.probeIp, serverPort: 8443 },
      profileSession: { token: newToken(stub), expired: stub.expiresAt },
    };
  }
  const nodeConfigJson = nodeConfiguration(node);
  // Repeated at the top level from the same array, so the two places cannot disagree.
  const { fallbackPriority } = nodeConfigJson;
  return { profiles: protocolProfiles(node, stub, lifeMs), nodeConfigJson, fallbackPriority };
}
