import { readEvidence, type FailureEvidence } from './evidence';

type DetailedUnknown = `unknown:${'native_silent' | 'code' | 'reason'}:${string}`;
export type StartFailureCategory =
  | 'business'
  | 'permission'
  | 'profile'
  | 'network'
  | 'native'
  | 'unknown'
  | DetailedUnknown;

interface StartFailureOptions {
  /** Every origin of the backend was tried in vain. */
  backendFetchAllExhausted?: boolean;
}

const BUSINESS_CODES = new Set([
  'ACCOUNT_MISSING',
  'ACCOUNT_SUSPENDED',
  'ACL_BRAND_MISMATCH',
  'ACL_NODE_NOT_ALLOWED',
  'ACL_PROTOCOL_NOT_ALLOWED',
  'ACL_VLESS_NOT_ALLOWED',
  'ANONYMOUS_NOT_ALLOWED',
  'DEVICE_LIMIT',
  'DEVICE_LIMIT_REACHED',
  'GRANT_EXHAUSTED',
  'MIN_TIER_NOT_MET',
  'NODE_ACCESS_DENIED',
  'QUOTA_EXCEEDED',
  'TIER_EXPIRED',
]);

const CONSENT_CHECK_FAILED = 'vpn_consent_check_failed';

/** What the native part's reasons mean. */
const REASONS: ReadonlyMap<string, StartFailureCategory> = new Map<string, StartFailureCategory>([
  ['vpn_consent_required', 'permission'],
  ['vpn_permission_required', 'permission'],
  ['vpn_permission_denied', 'permission'],
  [CONSENT_CHECK_FAILED, `unknown:native_silent:${CONSENT_CHECK_FAILED}`],
  ['config_empty', 'profile'],
  ['default_outbound_not_found', 'profile'],
  ['libbox_quic_not_included', 'profile'],
  ['sing_box_parse_config_error', 'profile'],
  ['sing_box_dial_error', 'network'],
  ['node_fetch_blocked', 'network'],
  ['foreground_restricted', 'native'],
  ['harmonyos_selfstart_required', 'native'],
  ['xiaomi_selfstart_required', 'native'],
  ['coloros_selfstart_required', 'native'],
  ['funtouchos_selfstart_required', 'native'],
  ['system_always_on_conflict', 'native'],
  ['vpn_status_intent_null', 'native'],
]);

/** Reasons of a start that failed without a word about why. */
const SILENT_REASONS = new Set([CONSENT_CHECK_FAILED, 'vpn_service_start_failed', 'vpn_service_start_timeout']);
const NO_EVIDENCE = new Set(['', 'unknown_native_reject']);

const BUSINESS_MESSAGES = [
  /(?:方案|等级|等級|tier).*(?:到期|過期|过期|不足|不支援|不支持|expired|deny|denied)/i,
  /(?:流量|quota|grant).*(?:用完|用罄|不足|兌換|兑换|exceed|exhaust)/i,
  /帳號已失效|账号已失效|裝置數已達上限|设备数已达上限/,
  /tier[_ -]?denies|acl[_ -]?(?:node|vless|protocol)/i,
];
const PERMISSION_MESSAGES = [/vpn.*(?:permission|consent|not granted|未授權|未授权|拒絕|拒绝)/i];
const PROFILE_MESSAGES = [
  /set[ \t]*profile|profile.*(?:reject|missing|尚未建立)/i,
  /parse[ \t]*config|invalid[ \t]*json|default outbound not found|config(?:uration)?[ \t]*empty/i,
];
const NETWORK_MESSAGES = [
  /all fallback api requests failed|failed to fetch|network request failed|请求超时|請求超時/i,
  /(?:fetch|node|api|socket).*(?:timeout|timed out|unreachable)/i,
  /dns|name resolution|could not resolve|name not resolved/i,
  /\b(?:eai_again|enotfound|enetunreach|ehostunreach|econnrefused|etimedout)\b/i,
  /dial tcp|connection refused|no route to host|network is unreachable/i,
];
const NATIVE_MESSAGES = [
  /native exception|\b(?:cgo|jni)\b|libbox.*(?:panic|exception)/i,
  /(?:fail|error).{0,20}(?:create|establish|open).{0,20}\btun\b/i,
  /(?:create|establish|open).{0,20}\btun\b.*(?:fail|error)/i,
  /\btun\b.{0,20}(?:fail|error)/i,
];

const MAX_SEGMENT_LENGTH = 48;

/** The text as one word of a status label; empty when nothing is left of it. */
function segment(text: string): string {
  const word = text.replace(/\W+/g, '_').replace(/^_+|_+$/g, '');
  return word.length > MAX_SEGMENT_LENGTH ? `${word.slice(0, MAX_SEGMENT_LENGTH)}_TRUNC` : word;
}

function byCodes(evidence: FailureEvidence, options: StartFailureOptions): StartFailureCategory | null {
  const { reason, errorCode, numericCode, name, denyReason } = evidence;
  const isDenied = denyReason !== '' || name === 'TicketDenyError' || numericCode === 1 || numericCode === 2;
  if (isDenied || BUSINESS_CODES.has(errorCode)) return 'business';
  const known = REASONS.get(reason);
  if (known) return known;
  if (reason.endsWith('_native_exception')) return 'native';
  const isOffline = options.backendFetchAllExhausted === true || errorCode === 'NETWORK_ERROR' || errorCode === 'TIMEOUT';
  return isOffline ? 'network' : null;
}

function byMessage({ message, codeText, name, exceptionClass }: FailureEvidence): StartFailureCategory | null {
  const says = (patterns: readonly RegExp[]) => patterns.some((pattern) => pattern.test(message));
  if (says(BUSINESS_MESSAGES)) return 'business';
  if (codeText === 'VPN_PERMISSION_ERROR' || says(PERMISSION_MESSAGES)) return 'permission';
  if (says(PROFILE_MESSAGES)) return 'profile';
  if (name === 'AbortError' || says(NETWORK_MESSAGES)) return 'network';
  if (codeText === 'START_SERVICE_ERROR' || exceptionClass !== '' || says(NATIVE_MESSAGES)) return 'native';
  return null;
}

function unexplained({ errorCode, reason }: FailureEvidence): StartFailureCategory {
  const code = segment(errorCode);
  if (code !== '') return `unknown:code:${code}`;
  const word = segment(reason);
  if (NO_EVIDENCE.has(reason) || word === '') return 'unknown';
  return SILENT_REASONS.has(reason) ? `unknown:native_silent:${word}` : `unknown:reason:${word}`;
}

/** Sorts a failed start, whatever was thrown, for the status text of its report. */
export function classifyAndroidStartFailure(
  error: unknown,
  nativeReason?: unknown,
  options: StartFailureOptions = {},
): StartFailureCategory {
  const evidence = readEvidence(error, nativeReason);
  return byCodes(evidence, options) ?? byMessage(evidence) ?? unexplained(evidence);
}

export function formatStartFailureStatus(platform: string, category: StartFailureCategory): string {
  return `start_failed:${platform}:${category}`;
}
