import { isLoopbackHost, isProxyBypassedHost } from '#shared/network/hosts';

/** Lowercase variables take precedence over uppercase ones. */
export function proxyFromEnvironment(address: string, env: NodeJS.ProcessEnv): string | undefined {
  const { protocol, hostname } = new URL(address);
  const setting = (name: string) => env[name] || env[name.toUpperCase()] || undefined;
  if (isLoopbackHost(hostname) || isProxyBypassedHost(hostname, setting('no_proxy'))) return undefined;
  const isPlain = protocol === 'http:' || protocol === 'ws:';
  const proxy = setting(isPlain ? 'http_proxy' : 'https_proxy') ?? setting('all_proxy');
  if (!proxy) return undefined;
  if (/^https?:\/\//i.test(proxy)) return proxy;
  return proxy.includes('://') ? undefined : `http://${proxy}`;
}
