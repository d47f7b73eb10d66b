import { ACCOUNT_UNAVAILABLE_TEXT, SIGN_IN_EXPIRED_TEXT } from '#shared/account/unavailable';
import { CallError } from '../proxies/call-error.ts';
import type { Headers } from '../proxies/upstream.ts';
import type { ModelGateways } from './gateways.ts';
import type { ModelProxyConfig } from './settings.ts';

/** The business credential of the signed-in account. */
export interface AccountCredential {
  ensure(url: string): Promise<string | null>;
  /** Discards a rejected credential so that `ensure` creates a new one. */
  invalidate(): Promise<void>;
  /** Whether the cloud has rejected the user's sign-in, so that there is no credential until they sign in again. */
  isReloginRequired(): boolean;
}

/** Returns the auth headers for the configured service: the account's credential for a gateway, or else the user's key. */
export async function accessHeaders(
  config: ModelProxyConfig,
  gateways: ModelGateways,
  account: AccountCredential,
): Promise<Headers> {
  const { apiBase, apiKey } = config;
  if (!gateways.isGateway(apiBase)) {
    if (apiKey) return { authorization: `Bearer ${apiKey}` };
    if (gateways.needsApiKey(apiBase)) throw new CallError(401, '模型服务缺少 API Key，请在「设置 › 模型服务」中填写');
    return {};
  }
  const businessCredential = await account.ensure(apiBase);
  if (!businessCredential && account.isReloginRequired()) throw new CallError(401, SIGN_IN_EXPIRED_TEXT);
  // Not 401: the agent doesn't repeat such a call, and the user would be told to check an API key.
  if (!businessCredential) throw new CallError(503, ACCOUNT_UNAVAILABLE_TEXT);
  return { businessCredential };
}
