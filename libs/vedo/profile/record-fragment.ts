import { asRecord } from '@/utils/common/check';
import { logApp } from '@/utils/logger';
import { orNothing, whenTrue } from './config-values';

interface RecordFragmentConfig {
  enabled: true;
  applyToAnyTLS: boolean;
  applyToShadowTLS: boolean;
  applyToReality: false;
  applyToTrojan: boolean;
  applyToVlessFb: boolean;
}

let refusals = 0;

/** Which legs split their TLS records. The engine cannot do it for Reality and would not say so. */
export function parseRecordFragmentConfig(value: unknown): RecordFragmentConfig | undefined {
  const record = asRecord(value);
  if (record?.enabled !== true) return undefined;
  if (record.applyToReality === true) {
    refusals += 1;
    const message = '[G12] record_fragment.applyToReality=true requested but ignored — sing-box silent no-op (S20-A)';
    logApp('warn', message, {
      requestedValue: true,
      effectiveValue: false,
      reason: 'sing-box-reality-record-fragment-silent-no-op',
      sourceRef: 'common/tls/reality_client.go#L115-L127',
      sprintRef: 'S20-A',
      fireCount: refusals,
      telemetryTag: 'g12-reality-record-fragment-dead-knob',
      nodeId: record.nodeId,
      brand: record.brand,
    });
  }
  return {
    enabled: true,
    applyToAnyTLS: record.applyToAnyTLS === true,
    applyToShadowTLS: record.applyToShadowTLS === true,
    applyToReality: false,
    applyToTrojan: record.applyToTrojan === true,
    applyToVlessFb: record.applyToVlessFb === true,
  };
}

export function compactRecordFragmentConfig(config: RecordFragmentConfig | undefined) {
  return orNothing({
    anytls: whenTrue(config?.applyToAnyTLS),
    shadowtls: whenTrue(config?.applyToShadowTLS),
    trojan: whenTrue(config?.applyToTrojan),
    vlessFb: whenTrue(config?.applyToVlessFb),
  });
}
