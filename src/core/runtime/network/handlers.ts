import { type Log, formatError } from '#core/base';
import type { AreaHandlers } from '#shared/bridge/contract';
import { failureText } from '#shared/lib/errors';
import { restartsAgent } from '#shared/network/network';
import type { RuntimeService } from '../runtime-service.ts';
import type { AppProxy } from './app-proxy.ts';

type ProxyUser = Pick<RuntimeService, 'hasOldProxy' | 'restart' | 'restartWhenIdle'>;

export interface NetworkHandlersDeps {
  network: AppProxy;
  agent: ProxyUser;
  log: Pick<Log, 'warn'>;
}

export function createNetworkHandlers({ network, agent, log }: NetworkHandlersDeps): AreaHandlers<'network'> {
  return {
    getAppProxyConfig: () => network.getAppProxyConfig(),
    async setAppProxyConfig(input) {
      try {
        const before = await network.getAppProxyConfig();
        await network.setAppProxyConfig(input);
        // Of the other changes, the window has said that they interrupt running tasks.
        if (!restartsAgent(before.mode, input.mode)) void replaceOldProxy(agent, log);
        // With another mode, the agent's proxy is old even if the system can't tell its own.
        else if (before.mode !== input.mode || (await agent.hasOldProxy())) await agent.restart();
        return { ok: true };
      } catch (error) {
        return { ok: false, error: failureText(error) };
      }
    },
    testAppProxy: (url) => network.testAppProxy(url),
  };
}

/** Restarts the agent, once no turn is open, if the system's proxy has changed since it started. Never rejects. */
export async function replaceOldProxy(agent: ProxyUser, log: Pick<Log, 'warn'>): Promise<void> {
  try {
    if (await agent.hasOldProxy()) await agent.restartWhenIdle();
  } catch (error) {
    log.warn(`[proxy] 助手未能换用新的系统代理: ${formatError(error)}`);
  }
}
