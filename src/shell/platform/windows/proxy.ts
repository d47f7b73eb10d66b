import { isLoopbackHost } from '#shared/network/hosts';
import { psLiteral } from './powershell.ts';
import { parseRegistryValue } from './registry.ts';

export const INTERNET_SETTINGS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';

/** Returns the proxy for a URL, given the reg.exe output for the user's Internet Settings. */
export function findProxy(settings: string, address: string): string | undefined {
  const { protocol, hostname } = new URL(address);
  const setting = parseRegistryValue(settings, 'ProxyServer');
  if (!setting || !/ProxyEnable\s+REG_DWORD\s+0x1\b/i.test(settings)) return undefined;
  if (isLoopbackHost(hostname) || isExcepted(hostname, parseRegistryValue(settings, 'ProxyOverride'))) return undefined;
  // One address for all protocols, or a list such as "http=host:80;https=host:443".
  const scheme = protocol === 'http:' || protocol === 'ws:' ? 'http' : 'https';
  const server = setting.includes('=')
    ? new RegExp(`(?:^|;)\\s*${scheme}=([^;\\s]+)`, 'i').exec(setting)?.[1]
    : setting.trim();
  if (!server) return undefined;
  return /^https?:\/\//i.test(server) ? server : `http://${server}`;
}

/** Exceptions are patterns with "*" wildcards. "<local>" matches any name without a dot. */
function isExcepted(hostname: string, exceptions = ''): boolean {
  return exceptions.split(';').some((entry) => {
    const pattern = entry.trim().replace(/^https?:\/\//i, '');
    if (pattern === '<local>') return !/[.:]/.test(hostname);
    const parts = pattern.split('*').map((part) => part.replaceAll(/[^\w-]/g, String.raw`\$&`));
    return pattern !== '' && new RegExp(`^${parts.join('.*')}$`, 'i').test(hostname);
  });
}

/** Whether a PAC script selects the proxy, in which case the system has to evaluate it. */
export function hasProxyScript(settings: string): boolean {
  return Boolean(parseRegistryValue(settings, 'AutoConfigURL'));
}

/** The script prints the proxy URL, or nothing for a direct connection. */
export function proxyScript(address: string): string {
  return [
    "$ErrorActionPreference='Stop'",
    `$address=[Uri]${psLiteral(new URL(address).origin.replace(/^ws/, 'http'))}`,
    '$proxy=[Net.WebRequest]::GetSystemWebProxy().GetProxy($address)',
    'if($proxy -and $proxy.Authority -ne $address.Authority){$proxy.AbsoluteUri}',
  ].join('; ');
}
