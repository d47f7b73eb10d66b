import type { ModelOption } from '../agent/runtime.ts';
import type { Result } from './app.ts';
import { operation } from './define.ts';

export const models = {
  list: operation<() => Promise<ModelOption[]>>(),
  getDefault: operation<() => Promise<string>>(),
  /** Fetches the account's models from the cloud. If `ok` is false, the previous list is kept. */
  refreshRemote: operation<() => Promise<{ ok: boolean; models: ModelOption[]; defaultModel: string }>>(),
  setCatalog: operation<(models: string[], defaultModel?: string) => Promise<Result>>(),
};
