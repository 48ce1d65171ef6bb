/*
 * Joins one watcher to one arbiter, so that a confirmed DNS death asks for a cure.
 */
import { createDnsRecoveryArbiter } from './arbiter';
import { createDnsDeathWatcher } from './watcher';

export type { DnsHealth } from './watcher';

export const dnsRecoveryArbiter = createDnsRecoveryArbiter();
export const dnsDeathWatcher = createDnsDeathWatcher(dnsRecoveryArbiter.request);
