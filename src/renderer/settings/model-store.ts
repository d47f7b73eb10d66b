import type { Result } from '#shared/bridge/app';
import type { ModelConfig } from '#shared/runtime';
import { zarn } from '../bridge/zarn.ts';
import { type ModelForm, toCatalog, toForm, toServiceConfig } from './model-form.ts';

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
  return { config, form: toForm(config, models, defaultModel) };
}

/** Stores the list of models, then the service. Fails with a message for the user. */
export async function saveModels(form: ModelForm, stored: ModelConfig): Promise<void> {
  const service = toServiceConfig(form, stored);
  const { models, defaultModel } = toCatalog(form);
  accept(await zarn.models.setCatalog(models, defaultModel), '保存失败');
  const modelName = defaultModel ?? (await zarn.models.getDefault().catch(() => ''));
  if (!modelName || modelName === 'auto') throw new Error('请先配置默认模型');
  accept(await zarn.rezuvevoviz.setModelConfig({ ...service, modelName }), '模型服务配置保存失败');
}

function accept(result: Result, otherwise: string): void {
  if (!result.ok) throw new Error(result.error || otherwise);
}
