import { boxModule } from '@/platform/native-modules';
import type { JsonRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { vedo } from '@/utils/tunnel/engine';
import { StepFailure, stepFailed } from './failure';
import type { IsolatedTestParams } from './types';

export async function buildBase({ protocol, buildBaseConfig }: IsolatedTestParams): Promise<unknown> {
  try {
    return await buildBaseConfig();
  } catch (error) {
    throw stepFailed('base-config-build-failed', '[IsolatedTest] base config build failed', { protocol }, error);
  }
}

async function nativeProfileBuilder(request: string): Promise<unknown> {
  const box = boxModule();
  if (!box?.buildEngineProfile) throw new Error('native profile builder unavailable');
  return box.buildEngineProfile(request);
}

const listed = (tags: readonly string[]) => tags.join(',') || '-';

/** Cuts the node's profile down to the outbound of one protocol. */
export async function isolate(base: unknown, protocol: string): Promise<{ config: JsonRecord; outboundTag: string }> {
  const resolved = await vedo().resolveBaseConfigToConfigObject(base, { nativeProfileBuilder });
  if (!resolved.ok) {
    const { reason } = resolved;
    logApp('info', '[IsolatedTest] base-config resolve failed', { protocol, reason, platform: 'android' });
    throw new StepFailure('config-resolve-failed', reason);
  }
  const isolated = vedo().buildIsolatedDiagnosticConfig(resolved.config, protocol);
  if (!isolated.ok || !isolated.selectedOutboundTag) {
    const reason = isolated.ok ? 'base-config-invalid' : isolated.reason;
    logApp('info', '[IsolatedTest] isolation build failed', { protocol, reason });
    throw new StepFailure('isolation-build-failed', reason);
  }

  const { config, selectedOutboundTag: outboundTag, selectedOutboundType: outboundType } = isolated;
  const { keptRuleSetTags, droppedRuleSetTags } = isolated;
  const outbound = { protocol, outboundTag, outboundType };
  const selection = `protocol=${protocol} tag=${outboundTag} type=${outboundType || '-'}`;
  logApp('info', `[IsolatedTest] selected outbound ${selection}`, outbound);
  const pruning = `kept=${listed(keptRuleSetTags)} dropped=${listed(droppedRuleSetTags)}`;
  logApp('info', `[IsolatedTest] rule_set pruned ${pruning}`, { ...outbound, keptRuleSetTags, droppedRuleSetTags });
  return { config, outboundTag };
}
