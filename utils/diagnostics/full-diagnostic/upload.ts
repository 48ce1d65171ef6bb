import { logger } from '@/utils/logger';
import { reportLogs } from '@/utils/logs/report';
import { countFindings } from './run';
import type { FullDiagnosticReport } from './types';

/**
 * The report reaches the backend inside the app log, a line for each result: as one
 * line it would be cut short, and its addresses would lie too deep for the redaction to keep them.
 */
export async function uploadReport(report: FullDiagnosticReport): Promise<void> {
  const { tcpProbes, dnsProbes, gfwProbes, ...run } = report;
  const { tcpFailures: tcp, dnsInconsistencies: dns, gfwBlocked: gfw } = countFindings(report);
  const summary = `network_diagnostic: tcp_fail=${tcp} dns_inconsistent=${dns} gfw_blocked=${gfw}`;
  const lines = [...tcpProbes, ...dnsProbes, ...gfwProbes, { summary, ...run }];
  const written = await Promise.all(lines.map((data) => logger.logApp('error', '[NetworkDiagnostic]', data)));
  if (written.includes(false)) throw new Error('the report could not be written to the log');
  await reportLogs('admin_request', { fullSession: false, lastError: summary, vpnStatus: 'diagnostic_run' });
}
