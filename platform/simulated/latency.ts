/** A steady time for a host, between 25 and 250 ms, so that some nodes are near and some far. */
export function plausibleLatency(host: string): number {
  const sum = [...host].reduce((value, letter) => (value * 31 + letter.charCodeAt(0)) % 7919, 7);
  return 25 + (sum % 226);
}
