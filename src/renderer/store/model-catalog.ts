import { create } from 'zustand';
import type { ModelOption } from '#shared/agent/runtime';
import type { ZarnApi } from '#shared/bridge/contract';
import { errorMessage } from '#shared/lib/errors';
import { fieldsOf, itemsOf, stringOf } from '#shared/lib/fields';
import type { OfferedModels } from './models.ts';
import { type PageStorage, readStored, writeStored } from './page-storage.ts';
import type { UserSwitch } from './user-switch.ts';

const CATALOG_SNAPSHOT_KEY = 'zarn.model-catalog';

export interface ModelCatalogState extends OfferedModels {
  loading: boolean;
  loaded: boolean;
  loadError?: string;
  /** When a refresh last succeeded. */
  loadedAt: number;
  /** Never rejects, and returns at once while a refresh is running. */
  refresh(): Promise<void>;
}

/** The cloud's models. Starts from the last good list. */
export function createModelCatalogStore(zarn: ZarnApi, storage: PageStorage, userSwitch: UserSwitch) {
  const log = (level: 'info' | 'warn', text: string) => void zarn.log.write(level, text).catch(() => undefined);

  const store = create<ModelCatalogState>()((set, get) => ({
    models: [],
    defaultModel: '',
    loading: false,
    loaded: false,
    loadedAt: 0,
    async refresh() {
      log('info', '[model-catalog] refresh 触发');
      if (get().loading) return;
      const { signal } = userSwitch.user;
      set({ loading: true });
      try {
        const answer = await zarn.models.refreshRemote();
        if (signal.aborted) return;
        if (!answer?.ok) throw new Error('远端模型目录刷新未成功');
        const { models, defaultModel } = answer;
        set({ models, defaultModel, loading: false, loaded: true, loadError: undefined, loadedAt: Date.now() });
        if (models.length > 0) writeStored(storage, CATALOG_SNAPSHOT_KEY, { models, defaultModel });
        log('info', `[model-catalog] refresh 成功（${models.length} 个，默认 ${defaultModel || '(空)'}）`);
      } catch (error) {
        log('warn', `远端模型目录刷新失败: ${errorMessage(error)}`);
        if (!signal.aborted) set({ loading: false, loaded: true, loadError: errorMessage(error) });
      }
    },
  }));

  userSwitch.register({
    storageKeys: [CATALOG_SNAPSHOT_KEY],
    reset: () => store.setState(store.getInitialState(), true),
    init: () => store.setState(readCatalogSnapshot(storage) ?? {}),
  });
  return store;
}

function readCatalogSnapshot(storage: PageStorage): OfferedModels | undefined {
  const { models: stored, defaultModel } = fieldsOf(readStored(storage, CATALOG_SNAPSHOT_KEY));
  const models: unknown[] = itemsOf(stored).filter(
    ({ id, label }) => typeof id === 'string' && typeof label === 'string',
  );
  if (models.length === 0) return undefined;
  return { models: models as ModelOption[], defaultModel: stringOf(defaultModel) ?? '' };
}
