/*
 * Turns the proxy address that a user types into host, port and credentials, and turns such parts
 * back into a URL. Hosts are kept without the brackets of IPv6, and `formatProxyAddress` adds them
 * again. Credentials are decoded on parsing and encoded on building.
 */
import { percentDecoded } from '../lib/percent-decoded.ts';
import type { ManualProxy } from './network.ts';

const DEFAULT_MANUAL_PROXY_PORT = 8080;
const EXAMPLE = 'proxy.example.com:8080';

export interface ProxyAddress {
  host: string;
  port: number;
  username?: string;
  password?: string;
}

/** Throws a user-facing error if the input is invalid. */
export function parseManualProxyAddress(input: string): ProxyAddress {
  // A Chinese keyboard types a colon before the port that looks almost the same.
  const text = input.trim().replace(/：(?=\d+\/?$)/, ':');
  if (!text) throw new Error('请填写代理地址');
  // Without "://" the text is taken as HTTP, so that the host in "proxy.test:3128" isn't read as a
  // scheme.
  const address = /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `http://${text}`;
  if (!URL.canParse(address)) throw new Error(`代理地址格式不正确（如 ${EXAMPLE} 或 http://${EXAMPLE}）`);
  const url = new URL(address);
  if (url.protocol !== 'http:' && url.protocol !== 'https:') {
    throw new Error('仅支持 HTTP 代理（暂不支持 socks 等协议）');
  }
  if (url.pathname !== '/' || url.search || url.hash) {
    throw new Error(`代理地址只需主机与端口（如 ${EXAMPLE}），不要包含路径`);
  }
  const host = url.hostname.replaceAll(/^\[|\]$/g, '');
  if (!host) throw new Error('代理地址缺少主机名');
  const port = url.port ? Number(url.port) : writtenPort(address);
  if (!isPort(port)) throw new Error('代理端口需在 1-65535 之间');
  const username = percentDecoded(url.username);
  const password = percentDecoded(url.password);
  // Empty credentials leave their keys out.
  return { host, port, ...(username && { username }), ...(password && { password }) };
}

/** `URL` drops an explicit default port, so it has to be read from the original text. */
function writtenPort(address: string): number {
  const authority = /^[^/]+:\/\/([^/?#]*)/.exec(address)?.[1] ?? '';
  // Credentials may contain "@" and ":", so only what follows the last "@" counts. The bracket
  // branch keeps the inner colons of "[::1]:80" from being taken for the one before the port.
  const digits = /^(?:\[[^\]]*\]|[^:]*):(\d+)$/.exec(authority.slice(authority.lastIndexOf('@') + 1))?.[1];
  return digits ? Number(digits) : DEFAULT_MANUAL_PROXY_PORT;
}

export function isPort(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 1 && (value as number) <= 65535;
}

export function buildManualProxyUrl({ host, port, username }: ManualProxy, password: string): string {
  // Encoding keeps characters such as "@" or "/" from ending the credentials early. Without a
  // username, the password is left out.
  const access = username ? `${encodeURIComponent(username)}:${encodeURIComponent(password)}@` : '';
  return `http://${access}${formatProxyAddress({ host, port })}`;
}

export function formatProxyAddress({ host, port }: Pick<ManualProxy, 'host' | 'port'>): string {
  return `${host.includes(':') ? `[${host}]` : host}:${port}`;
}
