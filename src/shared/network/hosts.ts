export function isLoopbackHost(hostname: string): boolean {
  return /^(?:(?:.+\.)?localhost|127(?:\.\d{1,3}){3}|\[?::1\]?)$/i.test(hostname);
}

/** Users also type the commas of Chinese text, or copy the list of Windows. */
export function splitBypassList(list = ''): string[] {
  return list
    .split(/[\s,;，；、]+/)
    .filter(Boolean)
    .map(withoutWildcard);
}

/** Only Windows knows "*.a.com" and "10.*". Everything else knows a suffix and a network. */
export function withoutWildcard(pattern: string): string {
  const network = /^((?:\d+\.){1,3})[*.]+$/.exec(pattern)?.[1]!.split('.').slice(0, -1);
  if (!network) return pattern.replace(/^\*(?=\.)/, '');
  return `${[...network, 0, 0, 0].slice(0, 4).join('.')}/${network.length * 8}`;
}

function isInNetwork(host: string, entry: string): boolean {
  const [, base, bits] = /^((?:\d+\.){3}\d+)\/(\d+)$/.exec(entry) ?? [];
  if (!base || !/^(?:\d+\.){3}\d+$/.test(host)) return false;
  const networkOf = (address: string) => {
    const number = address.split('.').reduce((sum, part) => sum * 256 + Number(part), 0);
    return Math.floor(number / 2 ** (32 - Number(bits)));
  };
  return networkOf(host) === networkOf(base);
}

/** Whether the list contains the host, its network, one of its parent domains, or "*". */
export function isProxyBypassedHost(hostname: string, noProxy: string | undefined): boolean {
  const host = hostname.toLowerCase().replaceAll(/^\[|\]$/g, '');
  return splitBypassList(noProxy?.toLowerCase()).some((entry) => {
    const name = entry.replace(/^\./, '');
    return entry === '*' || host === name || host.endsWith(`.${name}`) || isInNetwork(host, entry);
  });
}
