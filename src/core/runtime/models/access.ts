import { CallError } from '../proxies/call-error.ts';
import type { Headers } from '../proxies/upstream.ts';
import type { ModelGateways } from './gateways.ts';
import type { ModelProxyConfig } from './settings.ts';

/** The business credential of the signed-in account. */
export interface AccountCredential {
  ensure(): Promise<string | null>;
  /** The service refused it: the next one is made anew. */
  invalidate(): Promise<void>;
}

/** What opens the configured service. The account's credential goes to no service but its own and local ones. */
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
  // The cloud can't be reached, or it asks for a new sign-in, and then the window does so as well.
  if (!businessCredential) throw new CallError(401, '账号凭据暂不可用，请稍后重试');
  return { businessCredential };
}
