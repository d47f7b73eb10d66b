import type { AppProxyConfig, AppProxyInput, ProxyTestResult } from '../network/network.ts';
import type { Result } from './app.ts';
import { operation } from './define.ts';

export const network = {
  getAppProxyConfig: operation<() => Promise<AppProxyConfig>>(),
  /** Applies to new connections only. */
  setAppProxyConfig: operation<(input: AppProxyInput) => Promise<Result>>(),
  /** Tests whether the URL is reachable with the current proxy settings. */
  testAppProxy: operation<(url: string) => Promise<ProxyTestResult>>(),
};
