/*
 * Fetches the account's models from the cloud, replaces the local catalogue with them and then
 * brings the agent's configuration in line. The sync runs only while the account's gateway is in
 * use. The local catalogue is remembered before the query and compared after it, so a change made
 * meanwhile wins over the answer. Failures are logged and leave the local catalogue as it was.
 */
import { type MarketAccount, callWithMarketAuth } from '#core/account';
import { type Log, type NetworkRoutes, formatError } from '#core/base';
import { singleFlight } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import type { AgentConfig } from '../config/agent-config.ts';
import type { ModelCatalogs } from './catalog.ts';
import type { ModelGateways } from './gateways.ts';
import { queryRemoteModelCatalog } from './remote-catalog.ts';
import type { ModelProxySettings } from './settings.ts';

export interface RemoteModelsDeps {
  catalogs: Pick<ModelCatalogs, 'getModelCatalog' | 'applyRemoteModelCatalog'>;
  settings: Pick<ModelProxySettings, 'getModelProxyConfig'>;
  gateways: Pick<ModelGateways, 'isGateway'>;
  account: MarketAccount;
  routes: NetworkRoutes;
  /** The market's model query URL and the application's id on the market. */
  market(): { modelQuery: string; platformAgentId: string };
  agentConfig: Pick<AgentConfig, 'syncModelEndpoint'>;
  agent: { restartWhenIdle(): Promise<void> };
  log: Log;
}

/** Syncs the model catalogue with the account's models in the cloud. */
export class RemoteModels {
  readonly #deps: RemoteModelsDeps;
  /** Resolves to whether the remote catalogue was applied. Never rejects. */
  readonly refreshRemoteModels = singleFlight(() => this.#refresh());

  constructor(deps: RemoteModelsDeps) {
    this.#deps = deps;
  }

  async #refresh(): Promise<boolean> {
    const { catalogs, settings, gateways, log } = this.#deps;
    // With a custom service, the user maintains the model list.
    if (!gateways.isGateway(settings.getModelProxyConfig().apiBase)) return false;
    log.info('远端模型目录拉取开始（TAMSEL_ZARN_USER_MODEL_QUERY）');
    try {
      const before = catalogs.getModelCatalog();
      const offered = await this.#query();
      // Compares identity, so the catalogue has to be replaced on a change and not modified in
      // place. Nothing is awaited between this check and the call that applies the models. The
      // error is caught below, where it is logged and turned into `false`.
      if (catalogs.getModelCatalog() !== before) throw new Error('本地目录已改变');
      const { models, defaultModel } = await catalogs.applyRemoteModelCatalog(offered);
      log.info(`远端模型目录已应用（${models.length} 个，默认 ${defaultModel}）`);
    } catch (error) {
      log.warn(`远端模型目录拉取失败（沿用本地目录）: ${errorMessage(error)}`);
      return false;
    }
    // The catalogue is already applied here, so a failure to update the agent is logged and the
    // result stays `true`.
    await this.#syncAgent().catch((error: unknown) => log.warn(`模型配置同步失败: ${formatError(error)}`));
    return true;
  }

  async #query() {
    const { account, routes, market, log } = this.#deps;
    const { modelQuery: url, platformAgentId: agentId } = market();
    const onBody = (body: unknown) => log.info(`[model-catalog] 远端模型目录接口返回体: ${JSON.stringify(body)}`);
    return callWithMarketAuth(account, url, async (auth) => {
      const models = await routes.requestWithProxyFallback(url, (agent) =>
        queryRemoteModelCatalog({ url, agentId, auth, agent, onBody }),
      );
      // The user may have switched while the request was under way. Without this check, one
      // account's models would be applied for another.
      if (account.getUid() !== auth.uid) throw new Error('用户已切换');
      return models;
    });
  }

  async #syncAgent(): Promise<void> {
    const { agentConfig, agent, log } = this.#deps;
    // Without a reported change there is no reason to restart. The restart below isn't awaited,
    // since it may wait long for the agent to become idle, and so needs its own error handler.
    if (!(await agentConfig.syncModelEndpoint())) return;
    // The user didn't ask for this restart, so it must not end their turns.
    agent.restartWhenIdle().catch((error: unknown) => log.warn(`模型配置同步失败: ${formatError(error)}`));
  }
}
