import type { ModelOption } from '../agent/runtime.ts';
import type { Result } from './app.ts';
import { operation } from './define.ts';

export const models = {
  list: operation<() => Promise<ModelOption[]>>(),
  getDefault: operation<() => Promise<string>>(),
  /** Asks the cloud what it offers the account; what was offered before stays when `ok` is false. */
  refreshRemote: operation<() => Promise<{ ok: boolean; models: ModelOption[]; defaultModel: string }>>(),
  setCatalog: operation<(models: string[], defaultModel?: string) => Promise<Result>>(),
};
