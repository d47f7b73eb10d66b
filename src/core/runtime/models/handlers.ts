import { resultOf } from '#core/base';
import type { KeptModelService } from '#shared/agent/runtime';
import type { AreaHandlers } from '#shared/bridge/contract';
import type { AgentConfig } from '../config/agent-config.ts';
import type { AgentControl } from '../contract.ts';
import type { ModelCatalogs } from './catalog.ts';
import type { ModelGateways } from './gateways.ts';
import type { RemoteModels } from './remote-models.ts';
import type { KeptService, ModelProxySettings } from './settings.ts';

export function createModelsHandlers(
  catalogs: ModelCatalogs,
  remote: Pick<RemoteModels, 'refreshRemoteModels'>,
): AreaHandlers<'models'> {
  const list = () => {
    const { models } = catalogs.getModelCatalog();
    return models.map(({ value, name, ...details }) => ({ id: value, label: name, ...details }));
  };
  return {
    list,
    async refreshRemote() {
      const ok = await remote.refreshRemoteModels();
      return { ok, models: list(), defaultModel: catalogs.getModelCatalog().defaultModel };
    },
    getDefault: () => catalogs.getModelCatalog().defaultModel,
    setCatalog: (models, defaultModel) => resultOf(catalogs.setModelCatalog(models, defaultModel)),
  };
}

export interface ModelConfigHandlersDeps {
  settings: ModelProxySettings;
  gateways: Pick<ModelGateways, 'defaultBase'>;
  agentConfig: Pick<AgentConfig, 'syncModelEndpoint'>;
  agent: Pick<AgentControl, 'restart'>;
}

function withoutKey({ apiKey, ...service }: KeptService): KeptModelService {
  return { ...service, hasApiKey: Boolean(apiKey) };
}

export function createModelConfigHandlers({
  settings,
  gateways,
  agentConfig,
  agent,
}: ModelConfigHandlersDeps): Pick<AreaHandlers<'rezuvevoviz'>, 'getModelConfig' | 'setModelConfig'> {
  return {
    getModelConfig() {
      const { apiKey, ...config } = settings.getModelProxyConfig();
      const kept = settings.getKeptService();
      return {
        ...config,
        accountApiBase: gateways.defaultBase(),
        hasApiKey: Boolean(apiKey),
        configured: config.modelName !== '',
        kept: kept && withoutKey(kept),
      };
    },
    setModelConfig: (input) =>
      resultOf(
        (async () => {
          await settings.setModelProxyConfig(input);
          // The model proxy reads the other settings per request, so most changes don't interrupt running turns.
          if (await agentConfig.syncModelEndpoint()) await agent.restart();
        })(),
      ),
  };
}
