import type { Result } from '#shared/bridge/app';
import type { ModelConfig } from '#shared/runtime';
import { zarn } from '../bridge/zarn.ts';
import { type ModelForm, offeredModels, toServiceConfig } from './model-form.ts';

export interface StoredModels {
  config: ModelConfig;
  form: ModelForm;
}

export async function readModels(): Promise<StoredModels> {
  const [config, models, defaultModel] = await Promise.all([
    zarn.rezuvevoviz.getModelConfig(),
    zarn.models.list(),
    zarn.models.getDefault(),
  ]);
  const { apiBase, customHeaders } = config;
  const form = { apiBase, apiKey: '', defaultModel, models: models.map(({ id }) => id).join('\n'), customHeaders };
  return { config, form };
}

/** Stores the list of models, then the service. Fails with a message for the user. */
export async function saveModels(form: ModelForm, stored: ModelConfig): Promise<void> {
  const service = toServiceConfig(form, stored);
  const chosen = form.defaultModel.trim();
  accept(await zarn.models.setCatalog(offeredModels(form), chosen || undefined), '保存失败');
  const modelName = chosen || (await zarn.models.getDefault().catch(() => ''));
  if (!modelName || modelName === 'auto') throw new Error('请先配置默认模型');
  accept(await zarn.rezuvevoviz.setModelConfig({ ...service, modelName }), '模型服务配置保存失败');
}

function accept(result: Result, otherwise: string): void {
  if (!result.ok) throw new Error(result.error || otherwise);
}
