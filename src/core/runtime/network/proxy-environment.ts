import { splitBypassList } from '#shared/network/hosts';

const LOCAL_HOSTS = 'localhost,127.0.0.1,::1,.local';
const PROXY_VARIABLES = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY', 'http_proxy', 'https_proxy', 'all_proxy'];

/** Tells the programs of the agent about the proxy. They read its password here and nowhere else. */
export function proxyEnv(proxy: string | undefined, noProxy?: string): Record<string, string> {
  if (!proxy) return { ZARN_HTTP_PROXY: '' };
  const bypassed = [LOCAL_HOSTS, ...splitBypassList(noProxy)].join(',');
  return { ...setAll(proxy), NO_PROXY: bypassed, no_proxy: bypassed };
}

/** Keeps them from every proxy, whatever they would find by themselves. */
export function withoutProxyEnv(): Record<string, string> {
  return { ...setAll(''), NO_PROXY: '*', no_proxy: '*' };
}

function setAll(value: string): Record<string, string> {
  return Object.fromEntries([...PROXY_VARIABLES, 'ZARN_HTTP_PROXY'].map((name) => [name, value]));
}
