import { z } from 'zod';
import { DEFAULT_REJECT_QUIC_DOMAINS } from '@/settings/engine';
import { playService } from '@/tests/fixtures/played-service';
import { signIn } from '@/tests/fixtures/signed-in-member';
import { native, type BoxModule } from '@/tests/platform/native-modules';
import { startSimulatedEngine } from '@/tests/platform/simulated-engine';
import { buildMemberProfile } from '@/utils/member-connection/connect';
import { provideEngine } from '@/utils/tunnel/engine';
import { VEdo } from '..';

const texts = z.record(z.string(), z.unknown());
const issued = z.object({
  protocol: z.string(),
  auth: texts.default({}),
  publicParams: texts.default({}),
  profileSession: texts,
});

test('a version 3 ticket of the service reaches the native builder with every secret in its place', async () => {
  const { tickets } = playService().state;
  startSimulatedEngine();
  provideEngine(new VEdo());
  await signIn();
  const build = jest.spyOn(native.box as Required<BoxModule>, 'buildEngineProfile');
  await buildMemberProfile({ nodeId: 103, intent: 'manual' }, {}, 'global');

  const profiles = z.array(issued).parse(tickets.connections()[0]?.ticket['profiles']);
  const given = (protocol: string) => {
    const { auth, publicParams, profileSession } = issued.parse(profiles.find((one) => one.protocol === protocol));
    return { ...auth, ...publicParams, ...profileSession };
  };
  const [reality, hysteria2, anytls] = [given('vless-reality'), given('hysteria2'), given('sk6-anytls')];
  const server = '203.0.113.13';
  const sni = 'node-103.veltrane.test';

  expect(JSON.parse(build.mock.calls[0]?.[0] ?? '')).toStrictEqual({
    logLevel: 'warning',
    kind: 'android-native-profile-request-v1',
    mode: 'node',
    lineIP: server,
    port: 8443,
    token: given('sk6-direct').token,
    nodeType: 'sk6',
    fp: ['vless-reality', 'hysteria2', 'anytls', 'sk6-ws', 'sk6'],
    relay: {
      cdnDomain: 'cdn-103.veltrane.test',
      wsToken: given('sk6-ws-cdn').token,
      cdnPort: 443,
      sk6WsPort: 80,
      sk6WsPath: '/ws',
      relayOnly: false,
      originHidden: false,
      allowDirect: true,
      suppressDirectSk6: false,
      hasSk6Ws: true,
    },
    urltestUrl: 'https://connectivity.veltrane.test/generate_204',
    at: {
      domain: sni,
      port: 2087,
      password: anytls.password,
      sni,
      innerServer: server,
      innerPort: 8443,
      innerToken: anytls.token,
    },
    ps: [
      {
        type: 'vless-reality',
        tag: 'vless-reality',
        server,
        port: 443,
        sni,
        flow: 'xtls-rprx-vision',
        uuid: reality.uuid,
        public_key: reality.publicKey,
        short_id: reality.shortId,
      },
      {
        type: 'trojan',
        tag: 'trojan',
        server,
        port: 2053,
        sni,
        alpn: ['h2', 'http/1.1'],
        password: given('trojan').password,
      },
      {
        type: 'hysteria2',
        tag: 'hysteria2',
        server,
        port: 2083,
        sni,
        alpn: ['h3'],
        password: hysteria2.password,
        obfs: { type: 'salamander', password: hysteria2.obfuscationPassword },
        productionVisible: true,
        productionProof: { exitIps: [server] },
      },
    ],
    ds: [],
    ut: { tolerance_ms: 50, interval_ms: 180_000, idle_timeout_s: 1800, interrupt_exist_connections: false },
    da: {},
    fpm: { 'vless-reality': 'chrome', trojan: 'chrome', anytls: 'firefox' },
    vw: [],
    rqd: DEFAULT_REJECT_QUIC_DOMAINS,
    overridePreferredIPs: [],
    srs: '/simulated/rule-sets',
  });
});
