import { ACCOUNT_UNAVAILABLE_TEXT } from '#shared/account/unavailable';
import { CallError } from '../proxies/call-error.ts';
import type { Headers } from '../proxies/upstream.ts';
import type { ModelGateways } from './gateways.ts';
import type { ModelProxyConfig } from './settings.ts';

/** The business credential of the signed-in account. */
export interface AccountCredential {
  ensure(): Promise<string | null>;
  /** Discards a rejected credential so that `ensure` creates a new one. */
  invalidate(): Promise<void>;
}

/**
 * Returns auth headers for the configured service. The account credential is only sent to gateways and local services.
 */
export async function accessHeaders(
  config: ModelProxyConfig,
  gateways: ModelGateways,
  account: AccountCredential,
): Promise<Headers> {
  if (config.apiKey && !gateways.isGateway(config.apiBase)) return { authorization: `Bearer ${config.apiKey}` };
  if (!gateways.usesLoginCredential(config.apiBase)) {
    throw new CallError(401, '当前 API Base 是公网服务，必须填写 API Key');
  }
  const businessCredential = await account.ensure();
  // Not 401: the agent doesn't repeat such a call, and the user would be told to check an API key.
  if (!businessCredential) throw new CallError(503, ACCOUNT_UNAVAILABLE_TEXT);
  return { businessCredential };
}
