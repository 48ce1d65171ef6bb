/** How a log line begins that is a marker of the native part. */
export const MARKER_PREFIX = '[FireMarker.native] ';

const PAIR = /([^\s=]+)=(\S*)/g;

/** Tag and values of such a line: "tag=name key=value …", or the bare name in front. */
export function readMarkerLine(line: string): { tag: string; values: Record<string, string> } {
  const text = line.slice(MARKER_PREFIX.length).trim();
  const pairs = [...text.matchAll(PAIR)].map(([, key = '', value = '']) => [key, value] as const);
  const { tag = text.split(/\s/, 1)[0] ?? '', ...values }: Record<string, string> = Object.fromEntries(pairs);
  return { tag, values };
}
