import type { ModelOption } from '#shared/agent/runtime';
import type { StoreContext } from './context.ts';
import { readStored, writeStored } from './page-storage.ts';

export const MODEL_KEY = 'zarn.model';

export const AUTO_MODEL_ID = 'Auto-Model';
const AUTO_MODEL_OPTION: ModelOption = { id: AUTO_MODEL_ID, label: '自动选择模型' };

export interface OfferedModels {
  models: ModelOption[];
  /** What "auto" stands for where the service doesn't choose by itself. */
  defaultModel: string;
}

export interface ModelsSlice extends OfferedModels {
  /** The wish for new tasks; "auto" leaves the choice to the service. */
  model: string;
  refreshModels(): Promise<void>;
  /** For one conversation, or for every new task. */
  setModel(modelId: string, conversationId?: string): void;
}

export function createModelsSlice({ zarn, storage, get, set, user, bindConversation }: StoreContext): ModelsSlice {
  /** The cloud takes its time to say what it has; until then the models of before are on offer. */
  async function refreshFromCloud() {
    const { signal } = user;
    const offered = await zarn.models.refreshRemote().catch(() => undefined);
    if (signal.aborted || !offered?.ok) return;
    set({ models: resolvePickerModels(offered.models), defaultModel: offered.defaultModel });
  }

  return {
    model: 'auto',
    models: [AUTO_MODEL_OPTION],
    defaultModel: '',
    async refreshModels() {
      const { signal } = user;
      const offered = await Promise.all([zarn.models.list(), zarn.models.getDefault()]).catch(() => undefined);
      if (signal.aborted || !offered) return;
      const [models, defaultModel] = offered;
      const stored = readStored(storage, MODEL_KEY);
      const model = get().model === 'auto' && typeof stored === 'string' ? stored : get().model;
      set({ models: resolvePickerModels(models), defaultModel, model });
      void refreshFromCloud();
    },
    setModel(modelId, conversationId) {
      const model = modelId === AUTO_MODEL_ID ? 'auto' : modelId;
      writeStored(storage, MODEL_KEY, model);
      if (conversationId) bindConversation(conversationId, { model });
      else set({ model });
    },
  };
}

/** The entries of the model picker; before any are known, the automatic choice. */
function resolvePickerModels(listed: ModelOption[]): ModelOption[] {
  if (listed.length === 0) return [AUTO_MODEL_OPTION];
  // A catalogue may have nothing but the id to call the automatic choice by.
  return listed.map((model) => (model.label === AUTO_MODEL_ID ? { ...model, label: AUTO_MODEL_OPTION.label } : model));
}

/** The model that a wish comes to, for the picker to show and the turn to use: not every model stays on offer. */
export function pickerSelection({ models, defaultModel }: OfferedModels, wanted: string): string {
  const isSelectable = (id: string) => models.some((option) => option.id === id && !option.gray);
  if (wanted !== 'auto' && isSelectable(wanted)) return wanted;
  return isSelectable(AUTO_MODEL_ID) || !defaultModel ? 'auto' : defaultModel;
}
