/*
 * Turns a finished diagnostic report into plain text. Each kind of result has a function that
 * returns its lines, and formatReportAsText gathers these into sections under fixed headings. The
 * two describe functions are exported because they also serve outside this text: the TCP probe
 * builds its success message with one of them.
 */
import { brandDisplayName } from '@/utils/brand';
import type { DnsProbeResult, DohAnswer, FullDiagnosticReport, GfwProbeResult, TcpProbeResult } from './types';

/**
 * A successful TCP result also carries a message, which names the status, so the result's own
 * status decides whether an error line is printed.
 */
function errorLines(result: TcpProbeResult | GfwProbeResult): string[] {
  return result.status === 'failure' && result.errorMessage ? [`    錯誤: ${result.errorMessage}`] : [];
}

function tcpLines(result: TcpProbeResult): string[] {
  const { protocol, label } = result.target;
  const verdict = result.status === 'success' ? 'OK' : `FAIL (${result.failureKind})`;
  return [`  [${protocol}] ${label}: ${verdict} ${result.durationMs}ms`, ...errorLines(result)];
}

/** Null for a redirect. */
export const describeHttpAnswer = (status: number | null): string => (status === null ? 'redirect' : `HTTP ${status}`);

/** What one resolver said, with `separator` between its addresses. */
export function describeDohAnswer(answer: DohAnswer, separator: string): string {
  // A failure with an empty message still prints a word, so the line never lacks a verdict.
  const said = answer.status === 'success' ? answer.ips.join(separator) : answer.errorMessage || 'fail';
  return `${answer.dohEndpoint}: ${said} (${answer.durationMs}ms)`;
}

/**
 * Total failure has to be tested first: with no answers there is nothing to differ, and the result
 * would otherwise read as consistent.
 */
function dnsVerdict({ allFailed, inconsistencyDetected }: DnsProbeResult): string {
  if (allFailed) return '全部失敗';
  return inconsistencyDetected ? '⚠\uFE0F 結果不一致(疑似劫持)' : '一致';
}

function dnsLines(result: DnsProbeResult): string[] {
  const answers = result.perDoh.map((answer) => `    ${describeDohAnswer(answer, ',')}`);
  return [`  ${result.hostname}: ${dnsVerdict(result)}`, ...answers];
}

function gfwLines(result: GfwProbeResult): string[] {
  const hasAnswered = result.status === 'success';
  const verdict = hasAnswered ? `OK (${describeHttpAnswer(result.httpStatus)})` : `FAIL (${result.inferredPattern})`;
  return [`  ${result.label}: ${verdict} ${result.durationMs}ms`, ...errorLines(result)];
}

/** The report as the member copies or shares it. */
export function formatReportAsText(report: FullDiagnosticReport): string {
  const { timestamp, platform, appVersion } = report;
  const sections = [
    [
      `=== ${brandDisplayName()} 網路診斷報告 ===`,
      `時間: ${timestamp}`,
      `平台: ${platform}${appVersion ? ` v${appVersion}` : ''}`,
    ],
    ['--- TCP 連線測試 ---', ...report.tcpProbes.flatMap(tcpLines)],
    ['--- DNS 解析測試 ---', ...report.dnsProbes.flatMap(dnsLines)],
    ['--- GFW 偵測 ---', ...report.gfwProbes.flatMap(gfwLines)],
    ['--- 未實作 ---', '  Traceroute: 需 native 介面,本版本未實作', '  MTU 探測: 需 raw socket,本版本未實作'],
    ['=== 報告結束 ==='],
  ];
  // Lines are joined by one line break and sections by two, which leaves a blank line between
  // sections. A battery without results keeps its heading.
  return sections.map((lines) => lines.join('\n')).join('\n\n');
}
