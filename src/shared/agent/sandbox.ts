/** What the agent's tools may access. Paths are absolute, with forward slashes. */
export interface SandboxSecurityConfig {
  enabled: boolean;
  filesystem: SandboxFilesystem;
  network: SandboxNetwork;
}

export interface SandboxFilesystem {
  allowRead: string[];
  allowWrite: string[];
  denyRead: string[];
  denyWrite: string[];
}

export interface SandboxNetwork {
  disableAll: boolean;
  egress: { allowedDomains: string[]; blockedDomains: string[] };
}

export const EMPTY_FS: SandboxFilesystem = { allowRead: [], allowWrite: [], denyRead: [], denyWrite: [] };
export const EMPTY_NETWORK: SandboxNetwork = { disableAll: false, egress: { allowedDomains: [], blockedDomains: [] } };

export function normalizeSandboxPath(path: string): string {
  return path.trim().replaceAll('\\', '/');
}

export function isAbsoluteSandboxPath(path: string): boolean {
  return /^(?:[A-Za-z]:)?\//.test(path);
}

/** Stands for "*", which no address can contain. */
const ANY = 'zz-any-zz';

/**
 * Reads domains as they are typed or pasted: several at once, and the host of an address. Returns undefined if one of them
 * isn't a domain.
 */
export function readDomains(text: string): string[] | undefined {
  const domains = text.split(/[\s,，、;；]+/).flatMap((entry) => {
    const isAddress = /^https?:\/\//i.test(entry);
    if (!entry) return [];
    const host = URL.parse(`${isAddress ? '' : 'http://'}${entry.replaceAll('*', ANY)}`)?.hostname.replaceAll(ANY, '*');
    const isHost = host && /^(?:[\w*-]+(?:\.[\w*-]+)*|\[.+\])$/.test(host);
    // A word is more often a mistake than the name of a computer.
    const isDomain = isHost && (isAddress || /[.:*]|^localhost$/.test(host));
    return [isDomain ? host : undefined];
  });
  return domains.includes(undefined) ? undefined : (domains as string[]);
}

export function hasNetworkRules({ disableAll, egress }: SandboxNetwork): boolean {
  return disableAll || egress.allowedDomains.length + egress.blockedDomains.length > 0;
}

export function hasSandboxRules({ filesystem, network }: Omit<SandboxSecurityConfig, 'enabled'>): boolean {
  return filesystem.denyRead.length + filesystem.denyWrite.length > 0 || hasNetworkRules(network);
}

/** An entry covers the domain and its subdomains, and "*" in it stands for any part. */
function isInDomains(host: string, domains: string[]): boolean {
  return domains.some((domain) => {
    const parts = domain.replace(/^\*\./, '').split('*');
    const pattern = parts.map((part) => part.replace(/[^\p{L}\p{N}-]/gu, '\\$&')).join('.*');
    return new RegExp(`^(?:.+\\.)?${pattern}$`, 'i').test(host.replace(/\.$/, ''));
  });
}

/** Which of the network rules keeps the agent from a host, if one does. */
export function findNetworkRule(
  { disableAll, egress }: SandboxNetwork,
  host: string,
): 'disableAll' | keyof SandboxNetwork['egress'] | undefined {
  const { allowedDomains, blockedDomains } = egress;
  if (disableAll) return 'disableAll';
  if (isInDomains(host, blockedDomains)) return 'blockedDomains';
  return allowedDomains.length === 0 || isInDomains(host, allowedDomains) ? undefined : 'allowedDomains';
}
