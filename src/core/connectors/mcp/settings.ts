/*
 * Turns a driver's raw options into checked settings, and looks up secrets when they are needed.
 * `checkSettings` either returns complete settings or throws, so code that receives them needn't
 * repeat the checks. `secret` asks the resolver again on every call, and the settings hold only
 * references to what it returns.
 */
import type { McpDriverOptions, McpSecretReference } from '../collaborators.ts';
import { fail } from './errors.ts';
import { validateConnectorMcpUrl } from './http.ts';
import { hasControlCharacter, isText, isWord } from './values.ts';

export const MAX_SECRET_LENGTH = 16_384;
const DEFAULT_RESPONSE_BYTES = 8 * 1024 * 1024;
const MAX_RESPONSE_BYTES = 32 * 1024 * 1024;
const HTTP_TOKEN = /^[\w!#$%&'*+.^`|~-]+$/;
/**
 * The names are in lower case because a header's name is lowered before the lookup. The transport
 * sets several of them itself.
 */
const RESERVED_HEADERS = new Set([
  'accept',
  'accept-encoding',
  'connection',
  'content-length',
  'content-type',
  'cookie',
  'host',
  'mcp-protocol-version',
  'mcp-session-id',
  'proxy-authorization',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
]);

/** A driver's options after they were checked. */
export interface McpSettings extends McpDriverOptions {
  endpoint: URL;
  fetcher: NonNullable<McpDriverOptions['fetcher']>;
  maxResponseBytes: number;
}

export function checkSettings(options: McpDriverOptions): McpSettings {
  const { headers = {}, oauth, fetcher = fetch, maxResponseBytes = DEFAULT_RESPONSE_BYTES } = options;
  const endpoint = validateConnectorMcpUrl(options.url, options.allowedDomains);
  // With OAuth, `Authorization` carries the access token, so a configured header of that name is
  // refused.
  const isAllowedHeader = (name: string) =>
    HTTP_TOKEN.test(name) &&
    !RESERVED_HEADERS.has(name.toLowerCase()) &&
    !(oauth && name.toLowerCase() === 'authorization');
  const isValid =
    Object.keys(headers).every(isAllowedHeader) &&
    (oauth?.scopes ?? []).every((scope) => isWord(scope)) &&
    Number.isSafeInteger(maxResponseBytes) &&
    maxResponseBytes >= 1 &&
    maxResponseBytes <= MAX_RESPONSE_BYTES;
  // The checked values come after the spread, so they replace the raw options, including an
  // explicit `undefined`.
  return isValid ? { ...options, endpoint, fetcher, maxResponseBytes } : fail('INVALID_CONFIGURATION');
}

export async function secret(settings: McpSettings, { secretRef, prefix = '' }: McpSecretReference): Promise<string> {
  const value = await settings.resolveSecret?.(secretRef);
  // A missing resolver and an unknown secret both end as `AUTH_REQUIRED`. The prefix is added
  // after the check and doesn't count towards the limit.
  return isText(value, MAX_SECRET_LENGTH) && !hasControlCharacter(value) ? prefix + value : fail('AUTH_REQUIRED');
}
