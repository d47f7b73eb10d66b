import { isDeepStrictEqual } from 'node:util';
import type { AreaHandlers } from '#shared/bridge/contract';
import { failureText } from '#shared/lib/errors';
import type { AgentControl } from '../contract.ts';
import type { AppProxy } from './app-proxy.ts';

export interface NetworkHandlersDeps {
  network: AppProxy;
  agent: Pick<AgentControl, 'restart'>;
}

export function createNetworkHandlers({ network, agent }: NetworkHandlersDeps): AreaHandlers<'network'> {
  return {
    getAppProxyConfig: () => network.getAppProxyConfig(),
    async setAppProxyConfig(input) {
      try {
        const before = await network.childEnvironment();
        await network.setAppProxyConfig(input);
        // The agent reads its proxy variables at startup. Restart only if they changed, to spare running turns.
        if (!isDeepStrictEqual(before, await network.childEnvironment())) await agent.restart();
        return { ok: true };
      } catch (error) {
        return { ok: false, error: failureText(error) };
      }
    },
    testAppProxy: (url) => network.testAppProxy(url),
  };
}
