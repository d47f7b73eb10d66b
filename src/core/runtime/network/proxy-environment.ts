import { splitBypassList } from '#shared/network/hosts';

const LOCAL_HOSTS = 'localhost,127.0.0.1,::1,.local';
const PROXY_VARIABLES = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'http_proxy', 'https_proxy', 'all_proxy'];

/** Proxy variables for the agent's processes. This is the only place they get the proxy password from. */
export function proxyEnv(proxy: string | undefined, noProxy?: string): Record<string, string> {
  if (!proxy) return { ZARN_HTTP_PROXY: '' };
  const bypassed = [LOCAL_HOSTS, ...splitBypassList(noProxy)].join(',');
  return { ...setAll(proxy), NO_PROXY: bypassed, no_proxy: bypassed };
}

/** Variables that disable all proxies, including auto-detected ones. */
export function withoutProxyEnv(): Record<string, string> {
  return { ...setAll(''), NO_PROXY: '*', no_proxy: '*' };
}

function setAll(value: string): Record<string, string> {
  return Object.fromEntries([...PROXY_VARIABLES, 'ZARN_HTTP_PROXY'].map((name) => [name, value]));
}
