import { isLoopbackHost } from '#shared/network/hosts';
import { readNumber, registry } from './native/registry.ts';
import { psLiteral } from './powershell.ts';

const INTERNET_SETTINGS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';

export interface ProxySettings {
  isEnabled: boolean;
  server: string | undefined;
  exceptions: string | undefined;
  /** The address of a PAC script, which selects the proxy. The system has to evaluate it. */
  script: string | undefined;
}

export async function readProxySettings(): Promise<ProxySettings> {
  const readText = (name: string) => registry.readText(INTERNET_SETTINGS, name);
  return {
    isEnabled: (await readNumber(INTERNET_SETTINGS, 'ProxyEnable')) === 1,
    server: await readText('ProxyServer'),
    exceptions: await readText('ProxyOverride'),
    script: await readText('AutoConfigURL'),
  };
}

/** Returns the proxy for a URL according to the user's settings. */
export function findProxy(
  { isEnabled, server: setting, exceptions }: ProxySettings,
  address: string,
): string | undefined {
  const { protocol, hostname } = new URL(address);
  if (!setting || !isEnabled) return undefined;
  if (isLoopbackHost(hostname) || isExcepted(hostname, exceptions)) return undefined;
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

/** The script prints the proxy URL, or nothing for a direct connection. */
export function proxyScript(address: string): string {
  return [
    "$ErrorActionPreference='Stop'",
    `$address=[Uri]${psLiteral(new URL(address).origin.replace(/^ws/, 'http'))}`,
    '$proxy=[Net.WebRequest]::GetSystemWebProxy().GetProxy($address)',
    'if($proxy -and $proxy.Authority -ne $address.Authority){$proxy.AbsoluteUri}',
  ].join('; ');
}
