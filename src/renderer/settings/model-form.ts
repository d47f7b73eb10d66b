import type { ModelConfig, ModelConfigInput, ModelOption } from '#shared/agent/runtime';
import { parseJson } from '#shared/lib/json';

/** Form state of the model service settings. */
export interface ModelForm {
  /** The account's service, or a custom one described by the other fields. */
  service: 'account' | 'custom';
  apiBase: string;
  /** Leave empty to keep the stored key. */
  apiKey: string;
  defaultModel: string;
  /** One name per line. */
  models: string;
  /** A JSON object, or empty. */
  customHeaders: string;
}

const EMPTY: Omit<ModelForm, 'service'> = { apiBase: '', apiKey: '', defaultModel: '', models: '', customHeaders: '' };

export function toForm(stored: ModelConfig, models: ModelOption[], defaultModel: string): ModelForm {
  const { apiBase, customHeaders, kept } = stored;
  if (apiBase !== stored.accountApiBase) {
    const names = models.map(({ id }) => id).join('\n');
    return { service: 'custom', apiBase, apiKey: '', defaultModel, models: names, customHeaders };
  }
  if (!kept) return { ...EMPTY, service: 'account' };
  const { hasApiKey: _, ...own } = kept;
  return { ...own, apiKey: '', models: own.models.join('\n'), service: 'account' };
}

/** The list always includes the default model. An empty list makes the core offer the account's models. */
export function toCatalog({ service, models, defaultModel }: ModelForm): { models: string[]; defaultModel?: string } {
  if (service === 'account') return { models: [] };
  const names = models
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  const wanted = defaultModel.trim() || names[0];
  if (!wanted) throw new Error('请先配置默认模型');
  return { models: names.includes(wanted) ? names : [wanted, ...names], defaultModel: wanted };
}

/** Validates the form and returns the config to store. Throws a user-facing error. */
export function toServiceConfig(form: ModelForm, stored: ModelConfig): Omit<ModelConfigInput, 'modelName'> {
  const apiBase = form.apiBase.trim();
  if (form.service === 'account') {
    return { apiBase: stored.accountApiBase, customHeaders: '', apiKey: '', forgetsOwn: !apiBase };
  }
  if (!apiBase) throw new Error('请填写 API Base');
  return {
    apiBase,
    provider: stored.provider,
    customHeaders: checkHeaders(form.customHeaders.trim()),
    apiKey: form.apiKey.trim() || undefined,
  };
}

/** Whether the stored key applies to `apiBase`. The core keeps a key only for the origin it was entered for. */
export function keepsKey(apiBase: string, stored: ModelConfig): boolean {
  const origin = URL.parse(apiBase)?.origin;
  const known = [stored, stored.kept];
  return known.some((service) => service?.hasApiKey && URL.parse(service.apiBase)?.origin === origin);
}

function checkHeaders(text: string): string {
  if (!text) return '';
  const headers = parseJson(text);
  if (headers === undefined) {
    throw new Error('自定义 Header 不是合法 JSON，示例：{"Accept":"text/event-stream"}');
  }
  if (typeof headers !== 'object' || headers === null || Array.isArray(headers)) {
    throw new Error('自定义 Header 必须是 JSON 对象（{"key":"value"}）');
  }
  return text;
}
