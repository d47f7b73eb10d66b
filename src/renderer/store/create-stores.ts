import type { ZarnApi } from '#shared/bridge/contract';
import { createTurnOutcomeLedger } from '../chat-model/turn-outcomes.ts';
import { CHAT_STORAGE_KEYS, createAppStore } from './app-store.ts';
import type { AppStoreDeps } from './context.ts';
import { createHealthStore } from './health.ts';
import type { PageStorage } from './page-storage.ts';
import { createToastStore } from './toast.ts';
import { UserSwitch } from './user-switch.ts';

/** Creates the stores that the first view needs. A feature keeps its store in its own folder. */
export function createStores(
  zarn: ZarnApi,
  storage: PageStorage,
  windowStorage: PageStorage,
  reportCommonCall: AppStoreDeps['reportCommonCall'] = () => {},
) {
  const userSwitch = new UserSwitch(storage);
  const toastStore = createToastStore();
  const healthStore = createHealthStore(zarn);
  const turnOutcomes = createTurnOutcomeLedger(storage);
  const { showToast } = toastStore.getState();
  const { refreshHealth, onAgentStarted } = healthStore.getState();
  const appStore = createAppStore({
    zarn,
    storage,
    windowStorage,
    turnOutcomes,
    user: userSwitch.user,
    showToast,
    onAgentStarted,
    reportCommonCall,
  });
  const { init, resetForUserSwitch } = appStore.getState();

  userSwitch.register({ init: refreshHealth });
  userSwitch.register({ storageKeys: CHAT_STORAGE_KEYS, reset: resetForUserSwitch, init });
  return { userSwitch, toastStore, healthStore, appStore, turnOutcomes };
}
