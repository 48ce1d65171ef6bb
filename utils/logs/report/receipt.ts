/*
 * Turns the backend's reply into a receipt or throws a LogReportError. The checks go from the HTTP
 * status to a readable body, then its code, then the stored mark and the id, and the first that
 * fails decides the error's kind.
 */
import type { HttpReply } from '@/platform/http';
import { asRecord, asText, type JsonRecord } from '@/utils/common/check';
import { LogReportError } from './errors';

/** The backend's word that it stored the report. */
export type LogReportReceipt = JsonRecord & {
  id: string | number;
  stored: 1;
  acknowledged: true;
  receiptMessage: string;
};

/** Takes a reply for a receipt only when it says that the report is stored. */
export async function readReceipt(reply: HttpReply): Promise<LogReportReceipt> {
  // A body that is not JSON becomes null here, so that a failed status is still reported with its
  // number.
  const receipt = asRecord(await reply.json().catch(() => null));
  const text = asText(receipt?.['msg']);
  if (!reply.ok) {
    const { status } = reply;
    throw new LogReportError('http', text ?? `後台未確認收件（HTTP ${status}）`, { retryable: status >= 500, status });
  }
  if (!receipt) throw new LogReportError('invalid_receipt', '後台沒有回傳可驗證的收件回執');
  const code = receipt['code'];
  if (code !== 0) throw new LogReportError('business', text ?? `後台拒絕保存日誌（code ${code ?? 'unknown'}）`);
  const data = asRecord(receipt['data']);
  const id = data?.['id'];
  // An id of 0 or an empty string counts as missing.
  if (!(typeof id === 'string' || typeof id === 'number') || !id || data?.['stored'] !== 1) {
    throw new LogReportError('invalid_receipt', '後台沒有確認日誌已成功保存');
  }
  return { ...data, id, stored: 1, acknowledged: true, receiptMessage: text ?? `後台已確認收件（回執 #${id}）` };
}
