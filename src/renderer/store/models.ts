import type { ModelOption } from '#shared/agent/runtime';
import type { StoreContext } from './context.ts';
import { type PageStorage, readStored, writeStored } from './page-storage.ts';

export const MODEL_KEY = 'zarn.model';

export const AUTO_MODEL_ID = 'Auto-Model';
const AUTO_MODEL_OPTION: ModelOption = { id: AUTO_MODEL_ID, label: '自动选择模型' };

const NOTHING_LISTED = [AUTO_MODEL_OPTION];
/** The cloud doesn't know the models of the user's own service, and chooses one by itself. */
export const CLOUD_CHOICE = { model: 'auto', models: NOTHING_LISTED };

export interface OfferedModels {
  models: ModelOption[];
  /** The model used for "auto" when the service has no automatic selection. */
  defaultModel: string;
}

export interface ModelsSlice extends OfferedModels {
  /** The preferred model for new tasks. "auto" lets the service choose. */
  model: string;
  /** Whether the models are those of the user's own service, which only tasks on this computer use. */
  hasOwnService: boolean;
  refreshModels(): Promise<void>;
  /** Sets the model of one conversation or, without an id, of new tasks. */
  setModel(modelId: string, conversationId?: string): void;
}

export function createModelsSlice({
  zarn,
  modelCatalog,
  storage,
  get,
  set,
  user,
  bindings,
  bindConversation,
}: StoreContext): ModelsSlice {
  let cloudRequests = 0;

  /** The cloud request is slow, so the cached models are offered until it resolves. */
  async function refreshFromCloud(): Promise<void> {
    const { signal } = user;
    const request = ++cloudRequests;
    await modelCatalog().refresh();
    if (signal.aborted || modelCatalog().loading) return;
    // The model settings may have changed since this refresh began.
    if (request !== cloudRequests) return refreshFromCloud();
    if (modelCatalog().loadError !== undefined) return;
    offerCatalog();
    unbindGraySessionModels();
  }

  function offerCatalog(): void {
    const { models, defaultModel } = modelCatalog();
    set({ models: resolvePickerModels(models), defaultModel });
  }

  /** A conversation whose model can no longer be selected falls back to the automatic choice. */
  function unbindGraySessionModels(): void {
    const grayIds = new Set(get().models.flatMap(({ id, gray }) => (gray ? [id] : [])));
    for (const id of bindings().find(({ model = '' }) => grayIds.has(model))) bindConversation(id, { model: 'auto' });
  }

  return {
    model: 'auto',
    hasOwnService: false,
    models: NOTHING_LISTED,
    defaultModel: '',
    async refreshModels() {
      const { signal } = user;
      if (get().models === NOTHING_LISTED) offerCatalog();
      const offered = await Promise.all([
        zarn.models.list(),
        zarn.models.getDefault(),
        zarn.rezuvevoviz.getModelConfig(),
      ]).catch(() => undefined);
      if (signal.aborted || !offered) return;
      const [models, defaultModel, { apiBase, accountApiBase }] = offered;
      set({ models: resolvePickerModels(models), defaultModel, hasOwnService: apiBase !== accountApiBase });
      unbindGraySessionModels();
      void refreshFromCloud();
    },
    setModel(modelId, conversationId) {
      const model = modelId === AUTO_MODEL_ID ? 'auto' : modelId;
      if (conversationId) return bindConversation(conversationId, { model });
      set({ model });
      writeStored(storage, MODEL_KEY, model);
    },
  };
}

export function readModelSelection(storage: PageStorage): string {
  const stored = readStored(storage, MODEL_KEY);
  return typeof stored === 'string' ? stored : 'auto';
}

/** The model picker's entries. Falls back to the automatic option while the list is empty. */
function resolvePickerModels(listed: ModelOption[]): ModelOption[] {
  if (listed.length === 0) return [AUTO_MODEL_OPTION];
  // A catalog may use the raw id as the label of the automatic option.
  return listed.map((model) => (model.label === AUTO_MODEL_ID ? { ...model, label: AUTO_MODEL_OPTION.label } : model));
}

/** Resolves the preferred model to one that is still available, for both the picker and the next turn. */
export function pickerSelection({ models, defaultModel }: OfferedModels, wanted: string): string {
  const isSelectable = (id: string) => models.some((option) => option.id === id && !option.gray);
  if (wanted !== 'auto' && isSelectable(wanted)) return wanted;
  return isSelectable(AUTO_MODEL_ID) || !defaultModel ? 'auto' : defaultModel;
}
