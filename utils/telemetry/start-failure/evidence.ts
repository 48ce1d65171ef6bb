import { asRecord, asTrimmedText, type JsonRecord } from '@/utils/common/check';

/** What a failed start says of itself, in one comparable form; empty where it says nothing. */
export interface FailureEvidence {
  /** Lower case. */
  reason: string;
  exceptionClass: string;
  /** Upper case, as are the next two. */
  errorCode: string;
  denyReason: string;
  codeText: string;
  numericCode: number | null;
  name: string;
  message: string;
}

const trimmed = (value: unknown) => asTrimmedText(value) ?? '';

function readMessage(error: unknown, record: JsonRecord): string {
  if (typeof error === 'string') return error;
  return [record['message'], record['msg'], record['serverMsg']].flatMap((text) => asTrimmedText(text) ?? []).join(' ');
}

export function readEvidence(error: unknown, nativeReason: unknown): FailureEvidence {
  const record = asRecord(error) ?? {};
  const data = asRecord(record['data']) ?? {};
  const natives = [nativeReason, record['userInfo'], record['nativeReason']].map((source) => asRecord(source) ?? {});
  // The first source that has the field decides, even when its value turns out to be useless.
  const native = (field: string) => trimmed(natives.map((source) => source[field]).find((value) => value != null));
  const code = record['code'];
  return {
    reason: native('errorReason').toLowerCase(),
    exceptionClass: native('exceptionClass'),
    errorCode: (trimmed(data['errorCode']) || trimmed(record['errorCode'])).toUpperCase(),
    denyReason: (trimmed(record['denyReason']) || trimmed(data['denyReason'])).toUpperCase(),
    codeText: trimmed(code).toUpperCase(),
    numericCode: typeof code === 'number' ? code : null,
    name: trimmed(record['name']),
    message: readMessage(error, record),
  };
}
