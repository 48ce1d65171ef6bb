/** How a log line begins that is a marker of the native part. */
export const MARKER_PREFIX = '[FireMarker.native] ';

/** Tag and values of such a line: "tag=name key=value …", or the bare name in front. */
export function readMarkerLine(line: string): { tag: string; values: Record<string, string> } {
  const words = line.slice(MARKER_PREFIX.length).trim().split(/\s+/);
  const pairs = words.map((word): [string, string] => {
    const sign = word.indexOf('=');
    return sign < 0 ? ['tag', word] : [word.slice(0, sign), word.slice(sign + 1)];
  });
  const { tag = '', ...values } = Object.fromEntries(pairs);
  return { tag, values };
}
