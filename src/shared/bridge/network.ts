import type { AppProxyConfig, AppProxyInput, ProxyTestResult } from '../network/network.ts';
import type { Result } from './app.ts';
import { operation } from './define.ts';

export const network = {
  getAppProxyConfig: operation<() => Promise<AppProxyConfig>>(),
  /** Holds for every connection made from then on. */
  setAppProxyConfig: operation<(input: AppProxyInput) => Promise<Result>>(),
  /** Whether the address can be reached on the way that the settings choose. */
  testAppProxy: operation<(url: string) => Promise<ProxyTestResult>>(),
};
