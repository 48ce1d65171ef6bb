import { MEMBER_RT_DENIED_LITERAL, MEMBER_RT_DNS_LINE_RE, type MemberAuthzDeniedEvent } from '@/utils/tunnel/engine';
import { quietly } from '../quietly';
import { createDenialWindow, exitNodeId, type ReportDeniedNode } from './denial-window';
import type { EngineLine } from './engine-line';
import { readUrltestResult } from './urltest-result';

const UNAVAILABLE = 'authorization unavailable';

type Handler = (event: MemberAuthzDeniedEvent) => void;

function sourceOf(text: string): MemberAuthzDeniedEvent['source'] {
  if (readUrltestResult(text)) return 'urltest';
  return MEMBER_RT_DNS_LINE_RE.test(text) ? 'dns' : 'connection';
}

/** Notices that the service no longer lets the member through, or cannot say whether it does. */
export function createAuthorizationWatch(reportDeniedNode: ReportDeniedNode) {
  const window = createDenialWindow(reportDeniedNode);
  let handler: Handler | null = null;
  let lastUnavailableAt = 0;

  return {
    observe({ text }: EngineLine): void {
      const isDenied = text.includes(MEMBER_RT_DENIED_LITERAL);
      if (!isDenied && !text.includes(UNAVAILABLE)) return;
      if (isDenied) window.observeMemberAuthorizeOutcome(text);
      else lastUnavailableAt = Date.now();
      if (!handler) return;
      quietly(handler, {
        nodeId: exitNodeId(),
        deniedLines: window.deniedLines(),
        source: sourceOf(text),
        kind: isDenied ? 'denied' : 'unavailable',
        line: text,
      });
    },

    /** The session ends; call it while the exit's node is still known. */
    forget(): void {
      window.flushMemberAuthorizeWindow('session_close');
      lastUnavailableAt = 0;
    },

    setMemberAuthzDeniedHandler(next: Handler | null): void {
      handler = next;
    },
    getMemberAuthzLastDeniedAtMs: window.getMemberAuthzLastDeniedAtMs,
    getMemberAuthzLastUnavailableAtMs: (): number => lastUnavailableAt,
  };
}
