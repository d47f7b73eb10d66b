import { isLoopbackHost, withoutWildcard } from '#shared/network/hosts';
import { detectedProxyScript } from './detected-script.ts';
import { readNumber, readText } from './native/registry.ts';
import { ProxyScripts } from './proxy-scripts.ts';

const INTERNET_SETTINGS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';

const scripts = new ProxyScripts();
/** The script that the network announced when a proxy was last asked for. */
let detected: string | undefined;

export interface ProxySettings {
  isEnabled: boolean;
  /** An address for all protocols, alone or before its substitutes, or a list such as "http=host:80;https=host:443". */
  server: string | undefined;
  exceptions?: string;
}

/** Returns the proxy for a URL according to the user's settings. */
export async function systemProxy(url: string): Promise<string | undefined> {
  const settings: ProxySettings = {
    isEnabled: readNumber(INTERNET_SETTINGS, 'ProxyEnable') === 1,
    server: readText(INTERNET_SETTINGS, 'ProxyServer'),
    exceptions: readText(INTERNET_SETTINGS, 'ProxyOverride'),
  };
  detected = await detectedProxyScript();
  const script = detected ?? readText(INTERNET_SETTINGS, 'AutoConfigURL');
  if (!script) return findProxy(settings, url);
  // The script learns no more than the origin.
  const origin = `${new URL(url).origin.replace(/^ws/, 'http')}/`;
  try {
    return findProxy({ isEnabled: true, server: await scripts.run(script, origin) }, url);
  } catch (error) {
    // Windows, too, then goes by the other settings.
    if (settings.isEnabled) return findProxy(settings, url);
    throw error;
  }
}

/** Empty if a script decides. */
export function systemNoProxy(): string {
  const isByScript = detected ?? readText(INTERNET_SETTINGS, 'AutoConfigURL');
  return isByScript ? '' : toNoProxy(readText(INTERNET_SETTINGS, 'ProxyOverride'));
}

/** What NO_PROXY can't express is left out. */
export function toNoProxy(exceptions = ''): string {
  const hosts = splitExceptions(exceptions).map(withoutWildcard);
  return hosts.filter((host) => !/[*<]/.test(host)).join(',');
}

export function findProxy(
  { isEnabled, server: setting, exceptions }: ProxySettings,
  address: string,
): string | undefined {
  const { protocol, hostname } = new URL(address);
  if (!setting || !isEnabled) return undefined;
  if (isLoopbackHost(hostname) || isExcepted(hostname, exceptions)) return undefined;
  const scheme = protocol === 'http:' || protocol === 'ws:' ? 'http' : 'https';
  const server = setting.includes('=')
    ? new RegExp(`(?:^|;)\\s*${scheme}=([^;\\s]+)`, 'i').exec(setting)?.[1]
    : setting.trim().split(/[;\s]/, 1)[0];
  if (!server) return undefined;
  return /^https?:\/\//i.test(server) ? server : `http://${server}`;
}

/** Exceptions are patterns with "*" wildcards. "<local>" matches any name without a dot. */
function isExcepted(hostname: string, exceptions = ''): boolean {
  return splitExceptions(exceptions).some((pattern) => {
    if (pattern === '<local>') return !/[.:]/.test(hostname);
    const parts = pattern.split('*').map((part) => part.replaceAll(/[^\w-]/g, String.raw`\$&`));
    return new RegExp(`^${parts.join('.*')}$`, 'i').test(hostname);
  });
}

function splitExceptions(exceptions: string): string[] {
  const patterns = exceptions.split(';').map((entry) => entry.trim().replace(/^https?:\/\//i, ''));
  return patterns.filter(Boolean);
}
