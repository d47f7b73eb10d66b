import { createBridgeClient } from '../../bridge/client.ts';
import { createStores } from '../create-stores.ts';
import type { PageStorage } from '../page-storage.ts';
import { ScriptedCore } from './scripted-core.ts';

export function createMemoryStorage(stored: Record<string, string> = {}): PageStorage {
  const entries = new Map(Object.entries(stored));
  return {
    getItem: (key) => entries.get(key) ?? null,
    setItem: (key, value) => void entries.set(key, value),
    removeItem: (key) => void entries.delete(key),
  };
}

/** Creates a window's stores against a scripted core. Reuse the core and storage to simulate a reload. */
export async function openWindow(core = new ScriptedCore(), storage = createMemoryStorage()) {
  const {
    appStore: store,
    expertStore,
    teamStore,
    toastStore,
    turnOutcomes,
    userSwitch,
    connectorStore,
    composerConnectors,
  } = createStores(createBridgeClient(core.zarn), storage, createMemoryStorage());
  await userSwitch.init();
  const toast = () => toastStore.getState().toast;
  return {
    core,
    storage,
    store,
    turnOutcomes,
    userSwitch,
    toast,
    toastStore,
    state: store.getState,
    experts: expertStore.getState,
    teams: teamStore.getState,
    connectors: connectorStore.getState,
    composerConnectors: composerConnectors.getState,
  };
}

/** Like `openWindow`, with one task open. */
export async function openTask() {
  const core = new ScriptedCore();
  const { id } = core.addConversation('一个任务');
  const window = await openWindow(core);
  await window.state().openConversation(id);
  await window.state().refreshConversationMessages(id);
  return { ...window, id };
}
