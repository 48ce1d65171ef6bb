import { lineLooks } from '@/components/branded/home/state';
import { currentAppState } from '@/tests/platform/app-state';
import { setOutsideTimeout } from '@/tests/platform/timers';
import { asRecord, type JsonRecord } from '@/utils/common/check';
import { lineOf } from '@/utils/dashboard/view/line';
import { logApp } from '@/utils/logger';
import type { Phone } from './phone';

const LOOK_EVERY_MS = 1_000;
/** So many looks in a row the home page may call a tunnel safe that is down. */
const LOOKS_UNTIL_A_LIE = 6;
const SAFE_WORDS = /安全连接中|已为您保护连接/;

/** What the member reads of his line; null while he looks at something else. */
function shownLine(phone: Phone): string | null {
  const screen = phone.screen();
  if (!screen || currentAppState() !== 'active') return null;
  const { badge, subtitle } = lineLooks[lineOf(screen.store.get(), screen.inputs.get())];
  return `${badge.label} / ${subtitle}`;
}

/** Each is a limit that the app is meant to keep, or a word of the member or the service. */
const GOOD_REASONS = ['concurrent_limit', 'unhealed', 'gate_quota_exhausted', 'user_stop', 'logout', 'unmount'];
const REFUSALS = ['NO_ENTITLEMENT', 'CONCURRENT_CONNECTION_LIMIT'];
/** A try that the service has not answered uses up no round. */
const NO_ANSWER = ['TIMEOUT', 'NETWORK_ERROR', 'MEMBER_TICKET_FAILED'];
const ROUND_CAP = 3;

const usesRound = ({ outcome, code }: JsonRecord) =>
  outcome === 'succeeded' || (outcome === 'failed' && !NO_ANSWER.includes(String(code)));

/** Why a lost connection is still down when everything has been well for minutes; null where it should be back. */
export function whyStillLost(): string | null {
  const recoveries = jest
    .mocked(logApp)
    .mock.calls.filter(([, message]) => message === '[VPN599] member_auto_recover')
    .map(([, , data]) => asRecord(data) ?? {});
  const { reason, code } = recoveries.at(-1) ?? {};
  if (reason === 'round_cap') return recoveries.filter(usesRound).length < ROUND_CAP ? null : reason;
  return [...GOOD_REASONS, ...REFUSALS].find((word) => word === reason || word === code) ?? null;
}

/** Notes every second that breaks what members rely on, and not only at rest. */
export function judgeEverySecond(phone: Phone, offences: string[]): void {
  let looksAtALie = 0;
  let directProbes = 0;

  function judge(): void {
    const line = shownLine(phone);
    const isLie = line !== null && SAFE_WORDS.test(line) && phone.engine.state().status !== 'connected';
    looksAtALie = isLie ? looksAtALie + 1 : 0;
    if (looksAtALie === LOOKS_UNTIL_A_LIE) offences.push(`a tunnel that is down was shown as "${line}"`);

    const { direct } = phone.service.countByWay('content probes');
    if (direct > directProbes) offences.push(`${direct - directProbes} content probes went past the tunnel`);
    directProbes = direct;
    setOutsideTimeout(judge, LOOK_EVERY_MS);
  }
  judge();
}
