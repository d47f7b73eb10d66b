import type { Platform } from '#shell';

const INTERNET_SETTINGS = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings';
const LOCAL_HOSTS = 'localhost,127.0.0.1,::1,.local';

/** The address of the proxy that the system is set to, or nothing. */
export async function detectSystemProxy(
  platform: Pick<Platform, 'registry'>,
  env: NodeJS.ProcessEnv = process.env,
): Promise<string | undefined> {
  if (!platform.registry) return env.HTTPS_PROXY || env.https_proxy || env.HTTP_PROXY || env.http_proxy || undefined;
  try {
    return parseInternetSettings((await platform.registry(['query', INTERNET_SETTINGS])).stdout);
  } catch {
    return undefined;
  }
}

export function parseInternetSettings(output: string): string | undefined {
  if (!/ProxyEnable\s+REG_DWORD\s+0x1\b/i.test(output)) return undefined;
  const setting = /ProxyServer\s+REG_SZ\s+(\S+)/i.exec(output)?.[1];
  if (!setting) return undefined;
  // One address for all protocols, or a list such as "http=host:80;https=host:443".
  const server = setting.includes('=') ? (serverFor('https', setting) ?? serverFor('http', setting)) : setting;
  if (!server) return undefined;
  return /^https?:\/\//i.test(server) ? server : `http://${server}`;
}

function serverFor(protocol: string, list: string): string | undefined {
  return new RegExp(`(?:^|;)${protocol}=([^;]+)`, 'i').exec(list)?.[1];
}

export function proxyEnv(proxy: string | undefined): Record<string, string> {
  if (!proxy) return { ZARN_HTTP_PROXY: '' };
  const names = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'http_proxy', 'https_proxy', 'all_proxy', 'ZARN_HTTP_PROXY'];
  return {
    ...Object.fromEntries(names.map((name) => [name, proxy])),
    NO_PROXY: LOCAL_HOSTS,
    no_proxy: LOCAL_HOSTS,
  };
}
