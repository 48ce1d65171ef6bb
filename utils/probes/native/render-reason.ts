/** Words of the native player's last phase. The first hit wins. */
const REASONS: readonly (readonly [phase: RegExp, reason: string])[] = [
  [/cronet|dependency|init/i, 'dependency_missing'],
  [/codec|decoder/i, 'codec_missing'],
  [/url|403|signed/i, 'url_unavailable'],
  [/timeout/i, 'render_timeout'],
  [/transport|network/i, 'transport_failed'],
  [/fallback|unsupported/i, 'fallback_not_supported'],
];

/** Why the native player showed no first frame. */
export function deriveRenderNullReason(
  hasOutcome: boolean,
  firstFrameRendered: boolean | null,
  terminalPhase: string | null,
): string {
  if (firstFrameRendered === true) return 'rendered';
  const known = hasOutcome ? REASONS.find(([phase]) => phase.test(terminalPhase ?? '')) : undefined;
  return known?.[1] ?? 'engine_not_started';
}
