import type { AppProxyConfig, AppProxyInput, ProxyTestResult } from '../network/network.ts';
import type { Result } from './app.ts';

export interface NetworkOperations {
  getAppProxyConfig(): Promise<AppProxyConfig>;
  /** Holds for every connection made from then on. */
  setAppProxyConfig(input: AppProxyInput): Promise<Result>;
  /** Whether the address can be reached on the way that the settings choose. */
  testAppProxy(url: string): Promise<ProxyTestResult>;
}
