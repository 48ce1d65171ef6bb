import { lineLooks } from '@/components/branded/home/state';
import { JSON_IP_URL, PLAIN_IP_URLS } from '@/settings/public-ip';
import { currentAppState } from '@/tests/platform/app-state';
import { setOutsideTimeout } from '@/tests/platform/timers';
import { asRecord, type JsonRecord } from '@/utils/common/check';
import { lineOf } from '@/utils/dashboard/view/line';
import { logApp } from '@/utils/logger';
import { SERVICE_REFUSALS, type Phone } from './phone';

const LOOK_EVERY_MS = 1_000;
/** For so many looks in a row something may be wrong that the app has yet to find out. */
const LOOKS_ALLOWED = 6;
/** These are asked for the exit's address, and never for the phone's own. */
const EXIT_SERVICES = [JSON_IP_URL, ...PLAIN_IP_URLS];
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
  return [...GOOD_REASONS, ...SERVICE_REFUSALS].find((word) => word === reason || word === code) ?? null;
}

/** The home page calls a tunnel safe that is down. */
function lie(phone: Phone): string | null {
  const line = shownLine(phone);
  const isLie = line !== null && SAFE_WORDS.test(line) && phone.engine.state().status !== 'connected';
  return isLie ? `a tunnel that is down was shown as "${line}"` : null;
}

/** The tunnel stays on another server than the member has picked. */
function ignoredPick(phone: Phone): string | null {
  const { engine, wish, pick, isTested } = phone;
  const screen = phone.screen();
  if (!screen || engine.state().status !== 'connected' || wish.endedBy() !== null || isTested()) return null;
  return screen.rebuild.running() ? null : pick.ignored();
}

/** Notes every second that breaks what members rely on, and not only at rest. */
export function judgeEverySecond(phone: Phone, offences: string[]): void {
  const lasting = [lie, ignoredPick].map((look) => ({ look, looks: 0 }));
  const probes = ['content probes', ...EXIT_SERVICES].map((where) => ({ where, count: 0 }));

  function judge(): void {
    for (const one of lasting) {
      const offence = one.look(phone);
      one.looks = offence ? one.looks + 1 : 0;
      if (offence && one.looks === LOOKS_ALLOWED) offences.push(offence);
    }
    for (const one of probes) {
      const { direct } = phone.service.countByWay(one.where);
      if (direct > one.count) offences.push(`${one.where} went past the tunnel`);
      one.count = direct;
    }
    setOutsideTimeout(judge, LOOK_EVERY_MS);
  }
  judge();
}
