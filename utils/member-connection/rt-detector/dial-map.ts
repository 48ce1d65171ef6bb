import { guarded } from '@/utils/common/guarded';
import { MEMBER_RT_CONN_ID_RE } from '@/utils/tunnel/engine';
import type { MemberRtDetectorOptions, MemberRtFields } from './types';

export const MEMBER_RT_DIAL_MAP_MAX = 512;
/** The inner hop of a chained leg. It dials too, but the leg is known by its outer one. */
export const MEMBER_RT_CHAIN_INNER_TAG = 'anytls-out';
export const MEMBER_RT_DIAL_LINE_RE =
  /outbound\/([A-Za-z0-9_-]+)\[([^\]]+)\]: outbound (?:(?:UoT (?:connect )?|stream )?packet |multiplex (?:tcp |udp |packet )?)?connection to \S+/;

const PLAIN_ADDRESS = /^[A-Za-z0-9.:[\]-]+$/;

/** Remembers which outbound dialled the latest connections: a denial names only the connection. */
export function createDialMap({ resolveSrv }: MemberRtDetectorOptions) {
  const dials = new Map<string, { proto: string; out: string }>();

  function note(id: string, proto: string, out: string): void {
    if (out === MEMBER_RT_CHAIN_INNER_TAG && dials.has(id)) return;
    dials.delete(id);
    dials.set(id, { proto, out });
    if (dials.size > MEMBER_RT_DIAL_MAP_MAX) dials.delete(dials.keys().next().value ?? '');
  }

  return {
    note,
    clear: (): void => dials.clear(),

    read(text: string): void {
      const dial = MEMBER_RT_DIAL_LINE_RE.exec(text);
      const id = dial && MEMBER_RT_CONN_ID_RE.exec(text)?.[1];
      if (id) note(id, dial[1] ?? '', dial[2] ?? '');
    },

    addressOf(id: string): MemberRtFields {
      const dial = dials.get(id);
      if (!dial) return { out: '-', proto: '-', srv: '-' };
      const srv = guarded(() => resolveSrv?.(dial.out)) ?? '';
      return { out: dial.out, proto: dial.proto, srv: PLAIN_ADDRESS.test(srv) ? srv : '-' };
    },
  };
}

export type DialMap = ReturnType<typeof createDialMap>;
