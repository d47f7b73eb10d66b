export function isLoopbackHost(hostname: string): boolean {
  return /^(?:(?:.+\.)?localhost|127(?:\.\d{1,3}){3}|\[?::1\]?)$/i.test(hostname);
}

/** Users also type the commas of Chinese text. */
export function splitBypassList(list = ''): string[] {
  return list
    .split(/[,;，；、]/)
    .map((entry) => entry.trim())
    .filter(Boolean);
}

/** Whether the list contains the host, one of its parent domains, or "*". */
export function isProxyBypassedHost(hostname: string, noProxy: string | undefined): boolean {
  const host = hostname.toLowerCase().replaceAll(/^\[|\]$/g, '');
  return splitBypassList(noProxy?.toLowerCase()).some((entry) => {
    const name = entry.replace(/^\./, '');
    return entry === '*' || host === name || host.endsWith(`.${name}`);
  });
}
