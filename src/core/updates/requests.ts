import { Agent as HttpAgent } from 'node:http';
import { Agent as HttpsAgent } from 'node:https';
import { httpRequest } from '#core/base';
import { parseJson } from '#shared/lib/json';

/** Connection options for update requests. */
export interface UpdateRoute {
  /** Proxy agent. Omit to connect directly. */
  agent?: HttpAgent;
  /** Whether to allow plain HTTP, over which an attacker could replace both the installer and its digest. */
  allowsHttp: boolean;
}

export const USER_AGENT = 'PelvoDevu-UpdateCheck';
export const MAX_REDIRECTS = 5;
const FETCH_TIMEOUT_MS = 15_000;

const directAgents = { 'http:': new HttpAgent({ family: 4 }), 'https:': new HttpsAgent({ family: 4 }) };

/** Resolves and validates a URL, and picks the agent to request it with. */
export function updateTarget(address: string, { agent, allowsHttp }: UpdateRoute, base?: URL) {
  const url = new URL(address, base);
  const { protocol } = url;
  if (protocol !== 'https:' && !(allowsHttp && protocol === 'http:')) {
    throw new Error(`更新地址不安全，已拒绝: ${url.href}`);
  }
  return { url, agent: agent ?? directAgents[protocol] };
}

/** Fetches JSON, following redirects. */
export async function fetchJson(address: string, route: UpdateRoute): Promise<unknown> {
  let target = updateTarget(address, route);
  for (let redirects = 0; ; redirects += 1) {
    const { status, text, location } = await getText(target);
    if (status >= 300 && status <= 399 && location) {
      if (redirects === MAX_REDIRECTS) throw new Error('更新清单请求重定向过多');
      target = updateTarget(location, route, target.url);
      continue;
    }
    if (status < 200 || status > 299) throw new Error(`更新清单请求失败（HTTP ${status}）`);
    const parsed = parseJson(text.trim() || '{}');
    if (parsed === undefined) throw new Error('更新清单返回了非法 JSON');
    return parsed;
  }
}

async function getText({ url, agent }: ReturnType<typeof updateTarget>) {
  const headers = { Accept: 'application/json', 'User-Agent': USER_AGENT };
  const limit = { timeoutMs: FETCH_TIMEOUT_MS, timeoutText: '更新清单请求超时' };
  const { status, text, headers: responseHeaders } = await httpRequest(url.href, { headers, agent, ...limit });
  return { status, text, location: responseHeaders.location };
}
