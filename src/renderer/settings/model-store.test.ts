import { afterEach, expect, test, vi } from 'vitest';
import type { ModelConfig } from '#shared/agent/runtime';
import type { ModelForm } from './model-form.ts';

afterEach(() => vi.unstubAllGlobals());

const FORMER: ModelConfig = {
  apiBase: 'https://former.example/v1',
  accountApiBase: 'https://account.example/v1',
  modelName: 'former',
  provider: '',
  customHeaders: '',
  hasApiKey: true,
  configured: true,
};

const FORM: ModelForm = {
  service: 'custom',
  apiBase: 'https://new.example/v1',
  apiKey: '',
  defaultModel: 'new',
  models: '',
  customHeaders: '',
};

test.each([
  ['is refused', false, { models: ['other', 'former'], defaultModel: 'former' }],
  ['is stored, but the agent does not restart', true, { models: ['new'], defaultModel: 'new' }],
])('if the service %s, the model list belongs to the service in use', async (_case, isStored, expected) => {
  let catalog = { models: ['other', 'former'], defaultModel: 'former' };
  let { apiBase } = FORMER;
  vi.stubGlobal('zarn', {
    models: {
      list: async () => catalog.models.map((id) => ({ id, label: id })),
      getDefault: async () => catalog.defaultModel,
      async setCatalog(models: string[], defaultModel: string) {
        catalog = { models, defaultModel };
        return { ok: true };
      },
    },
    rezuvevoviz: {
      getModelConfig: async () => ({ ...FORMER, apiBase }),
      async setModelConfig(input: ModelConfig) {
        if (isStored) ({ apiBase } = input);
        return { ok: false, error: '未能保存' };
      },
    },
  });
  vi.resetModules();
  const { saveModels } = await import('./model-store.ts');
  await expect(saveModels(FORM, FORMER, async () => true)).rejects.toThrow('未能保存');
  expect(catalog).toEqual(expected);
});
