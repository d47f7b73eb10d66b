import type { ModelConfig } from '#shared/agent/runtime';
import type { Result } from '#shared/bridge/app';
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

/**
 * Saves the model list, then the service config. The agent reads its model name at startup, so changing it needs the
 * user's consent to a restart. Resolves to false if they decline; rejects with a user-facing error.
 */
export async function saveModels(
  form: ModelForm,
  stored: ModelConfig,
  askConsent: () => Promise<boolean>,
): Promise<boolean> {
  const service = toServiceConfig(form, stored);
  const { models, defaultModel } = toCatalog(form);
  if (defaultModel !== stored.modelName && !(await askConsent())) return false;
  const [listed, formerDefault] = await Promise.all([zarn.models.list(), zarn.models.getDefault()]);
  const former = { models: listed.map(({ id }) => id), defaultModel: formerDefault };
  assertOk(await zarn.models.setCatalog(models, defaultModel), '保存失败');
  try {
    const modelName = defaultModel ?? (await zarn.models.getDefault().catch(() => ''));
    if (!modelName || modelName === 'auto') throw new Error('请先配置默认模型');
    assertOk(await zarn.rezuvevoviz.setModelConfig({ ...service, modelName, former }), '模型服务配置保存失败');
  } catch (error) {
    // Tasks would ask the former service, which is still in use, for models that it doesn't have.
    const current = await zarn.rezuvevoviz.getModelConfig().catch(() => undefined);
    if (current?.apiBase === stored.apiBase) {
      await zarn.models.setCatalog(former.models, formerDefault).catch(() => undefined);
    }
    throw error;
  }
  return true;
}

function assertOk(result: Result, fallbackMessage: string): void {
  if (!result.ok) throw new Error(result.error || fallbackMessage);
}
