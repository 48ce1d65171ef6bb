import { systemClock } from '@/utils/common/clock';
import { createOemNetwork } from './oem-network';

export type { OemNetInfoProbeResult } from './probe';

export const { runOemNetInfoProbeAndLog } = createOemNetwork(systemClock);
