/**
 * Texts of the engine's log that more than one listener reads. They are the engine's own:
 * change them only together with it.
 */
export const MEMBER_RT_DENIED_LITERAL = 'member-v3 entitlement denied';

/** Fragments of the lines that the member's run-time line handler gets. */
export const MEMBER_RT_LINE_PREFILTER: readonly string[] = [
  'unavailable:',
  'handshake failed',
  'entitlement denied',
  'reload finished',
  ' connection to ',
];

export const MEMBER_RT_DNS_LINE_RE = /(?:^|\] )(?:dns: |router: process DNS packet)/;

/** The number of the connection that a line is about. */
export const MEMBER_RT_CONN_ID_RE = /\[(\d+) [^\]]+\]/;
