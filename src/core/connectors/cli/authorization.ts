/*
 * Reads two things from the output of a connector's program: the page where the user authorizes
 * it, and the code of a failed authorization. An announced address is unwrapped, then checked
 * against the allowed domains, and yields an event only if it passes. Failures are reduced to a
 * fixed table of codes and messages.
 */
import { fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { connectorJsonDocuments, stripAnsi } from '../cli-output.ts';
import { ConnectorLifecycleError } from '../errors.ts';

const AUTH_URL_PREFIX = 'DEVU_AUTH_URL ';
const MAX_URL_LENGTH = 16_384;

const CLI_AUTH_ERRORS = new Map([
  ['AUTH_REQUIRED', '连接器需要重新授权'],
  ['AUTH_CANCELLED', '授权已取消'],
  ['AUTH_DENIED', '授权被拒绝'],
  ['AUTH_EXPIRED', '授权已过期，请重新连接'],
  ['AUTH_TIMEOUT', '等待授权超时，请重试'],
  ['AUTH_POLICY_DENIED', '企业安全策略拒绝了授权，请联系管理员'],
  ['APP_CONFIGURATION_REQUIRED', '连接器应用尚未配置完成'],
  ['INVALID_CREDENTIAL', '凭据无效，请检查后重试'],
  ['CREDENTIAL_STORE_FAILED', '无法保存授权信息，请重试'],
  ['NETWORK_ERROR', '无法连接授权服务，请检查网络后重试'],
]);

export interface ConnectorAuthorizationEvent {
  type: 'auth-url';
  url: string;
}

/** Returns the authorization page that a line of a program's output announces, if it may be opened. */
export function connectorAuthorizationLine(
  line: string,
  domains: readonly string[],
): ConnectorAuthorizationEvent | undefined {
  const url = announcedUrl(stripAnsi(line).trim());
  // The URL parser drops tabs and line feeds by itself, so the raw text has to be checked before
  // parsing.
  if (typeof url !== 'string' || /[\s\p{Cc}]/u.test(url)) return undefined;
  return isConnectorAuthorizationUrl(url, domains) ? { type: 'auth-url', url } : undefined;
}

function announcedUrl(line: string): unknown {
  if (line.startsWith(AUTH_URL_PREFIX)) return line.slice(AUTH_URL_PREFIX.length).trim();
  const event = line.startsWith('{') ? fieldsOf(parseJson(line)) : {};
  return event.type === 'auth-url' ? event.url : undefined;
}

function isConnectorAuthorizationUrl(text: string, domains: readonly string[]): boolean {
  if (text.length > MAX_URL_LENGTH || !URL.canParse(text)) return false;
  const { protocol, username, password, port, hostname } = new URL(text);
  if (protocol !== 'https:' || username || password || port) return false;
  // The parsed host is in lower case, so the domains must be too. The added dot lets
  // `a.example.com` pass for `example.com` but not `evilexample.com`; an entry such as
  // `*.example.com` fails the pattern and allows nothing.
  return domains
    .map((domain) => domain.toLowerCase())
    .filter((domain) => /^[a-z0-9](?:[a-z0-9.-]*[a-z0-9])?$/.test(domain))
    .some((domain) => hostname === domain || hostname.endsWith(`.${domain}`));
}

/** Only a known code is taken from the output, which may contain secrets. */
export function cliAuthFailure(stderr: string): ConnectorLifecycleError {
  // The last known code wins, even if an unknown one follows. Malformed JSON yields no documents,
  // and so the general error.
  const code = connectorJsonDocuments(stderr)
    .map((document) => fieldsOf(document).error)
    .findLast((error): error is string => typeof error === 'string' && CLI_AUTH_ERRORS.has(error));
  return code
    ? new ConnectorLifecycleError(`${CLI_AUTH_ERRORS.get(code)}（${code}）`, code)
    : new ConnectorLifecycleError('连接器授权未完成，请重试', 'AUTH_INCOMPLETE');
}
