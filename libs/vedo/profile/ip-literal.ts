const IPV4 = /^(?:0|[1-9]\d{0,2})(?:\.(?:0|[1-9]\d{0,2})){3}$/;
const IPV6_GROUP = /^[\da-f]{1,4}$/;

export function ipv4Octets(text: string): number[] | null {
  const octets = IPV4.test(text) ? text.split('.').map(Number) : [];
  return octets.length > 0 && octets.every((octet) => octet <= 255) ? octets : null;
}

/** "::ffff:1.2.3.4" as "::ffff:102:304"; null when what stands there is no IPv4 address. */
function withoutDots(text: string): string | null {
  if (!text.includes('.')) return text;
  const start = text.lastIndexOf(':') + 1;
  const octets = ipv4Octets(text.slice(start));
  const bytes = octets?.map((octet) => octet.toString(16).padStart(2, '0'));
  return bytes ? `${text.slice(0, start)}${bytes.slice(0, 2).join('')}:${bytes.slice(2).join('')}` : null;
}

/** The eight groups of an IPv6 address in lower case. */
export function ipv6Groups(text: string): number[] | null {
  const parts = withoutDots(text)?.split('::').map((part) => (part === '' ? [] : part.split(':'))) ?? [];
  const [head = [], tail = []] = parts;
  const missing = 8 - head.length - tail.length;
  const isWhole = parts.length === 1 ? missing === 0 : parts.length === 2 && missing > 0;
  if (!isWhole) return null;
  const groups = [...head, ...Array<string>(missing).fill('0'), ...tail];
  return groups.every((group) => IPV6_GROUP.test(group)) ? groups.map((group) => parseInt(group, 16)) : null;
}

/** The IPv4 address that an IPv6 one stands for, as a mapped one or through the translation of networks without IPv4. */
export function embeddedIpv4(groups: readonly number[]): number[] | null {
  const prefix = groups.slice(0, 6).join(':');
  if (!['0:0:0:0:0:0', `0:0:0:0:0:${0xffff}`, `${0x64}:${0xff9b}:0:0:0:0`].includes(prefix)) return null;
  return groups.slice(6).flatMap((group) => [group >> 8, group & 0xff]);
}
