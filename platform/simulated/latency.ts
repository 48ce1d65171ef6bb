/** A steady time for a host, between 25 and 250 ms, so that some nodes are near and some far. */
export function plausibleLatency(host: string): number {
  const sum = [...host].reduce((value, letter) => (value * 31 + letter.charCodeAt(0)) % 7919, 7);
  // The factor keeps neighbouring addresses apart.
  return 25 + ((sum * 53) % 226);
}
