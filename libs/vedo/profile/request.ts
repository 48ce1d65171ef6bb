import { boxModule } from '@/platform/native-modules';
import { asTrimmedText, type JsonRecord } from '@/utils/common/check';
import { nativeAnswer } from '../native-answer';
import { parseNodeConfig } from './config-values';
import { buildCompactNativeNodeRequest, type NodeRequestInput } from './envelope';
import { getSrsCacheDirSync, warmSrsCacheDir } from './srs';
import { compactVlessWorkers } from './vless';

const KIND = 'android-native-profile-request-v1';

/** Has the native builder turn a request into the profile text that the engine loads. */
export async function requestNativeProfile(request: JsonRecord): Promise<string> {
  const box = boxModule();
  if (!box?.buildEngineProfile) throw new Error('Android native profile builder unavailable');
  const text = JSON.stringify({ logLevel: 'warning', ...request, srs: getSrsCacheDirSync() });
  const profile = await nativeAnswer(box.buildEngineProfile(text), 'profile build');
  if (typeof profile !== 'string' || profile.trim() === '') {
    throw new Error('Android native profile builder returned empty profile');
  }
  return profile;
}

/** The engine profile of one node. The server address of its configuration wins over the line's. */
export async function buildNodeProfile(input: NodeRequestInput): Promise<string> {
  await warmSrsCacheDir();
  const lineIP = asTrimmedText(parseNodeConfig(input.nodeConfigJson).serverIP) ?? input.lineIP;
  return requestNativeProfile({ kind: KIND, mode: 'node', ...buildCompactNativeNodeRequest({ ...input, lineIP }) });
}

/** The engine profile of a pool of VLESS workers {ip, port, config}. */
export async function buildVlessPoolProfile(
  vlessWorkers: readonly unknown[],
  overridePreferredIPs?: readonly unknown[] | null,
): Promise<string> {
  await warmSrsCacheDir();
  return requestNativeProfile({
    kind: KIND,
    mode: 'vlessPool',
    workers: compactVlessWorkers(vlessWorkers),
    overridePreferredIPs: overridePreferredIPs ?? [],
  });
}
