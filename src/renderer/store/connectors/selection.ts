import { create, type StoreApi, type UseBoundStore } from 'zustand';
import type { PickedConnector } from '#shared/connectors/connectors';
import { connectorIsPublic } from '#shared/connectors/ids';
import { connectedConnectorDefinitions } from '#shared/connectors/lists';
import { withTimeout } from '#shared/lib/async';
import { type PageStorage, readStored, writeStored } from '../page-storage.ts';
import type { UserSwitch } from '../user-switch.ts';
import { type ConnectorDirectoryState, type ConnectorDirectoryStore, isConnectorConnected } from './directory-store.ts';

const COMPOSER_CONNECTORS_KEY = 'zarn.composer-connectors';

interface ComposerConnectorsState {
  /** In the order of selection. */
  selectedIds: string[];
  toggle(id: string): void;
  clear(): void;
}

/** The connectors that go with every local turn, until the user deselects them. */
export function createComposerConnectorsStore(
  storage: PageStorage,
  userSwitch: UserSwitch,
): UseBoundStore<StoreApi<ComposerConnectorsState>> {
  const store = create<ComposerConnectorsState>()((set, get) => {
    function select(selectedIds: string[]): void {
      set({ selectedIds });
      writeStored(storage, COMPOSER_CONNECTORS_KEY, selectedIds);
    }
    return {
      selectedIds: [],
      toggle(id) {
        const { selectedIds } = get();
        select(selectedIds.includes(id) ? selectedIds.filter((other) => other !== id) : [...selectedIds, id]);
      },
      clear: () => select([]),
    };
  });
  userSwitch.register({
    storageKeys: [COMPOSER_CONNECTORS_KEY],
    reset: () => store.setState({ selectedIds: [] }),
    init: () => store.setState({ selectedIds: readStoredIds(storage) }),
  });
  return store;
}

function readStoredIds(storage: PageStorage): string[] {
  const stored = readStored(storage, COMPOSER_CONNECTORS_KEY);
  const ids: string[] = Array.isArray(stored) ? stored.filter((id) => typeof id === 'string') : [];
  return [...new Set(ids)].filter(connectorIsPublic);
}

/** The vendors' tools may need many seconds after a start to say who is signed in. */
const STATES_TIMEOUT_MS = 15_000;

/** Resolves once it is known which of the selected connectors are usable. Undefined if that is known already. */
export function awaitConnectorStates(
  selectedIds: readonly string[],
  directory: ConnectorDirectoryStore,
): Promise<void> | undefined {
  const isKnown = () => {
    const { installedLoaded, definitions, directoryError, states } = directory.getState();
    const isPending = selectedIds.some((id) => states[id]?.isPending);
    return installedLoaded && !isPending && (definitions.length > 0 || directoryError !== '');
  };
  if (selectedIds.length === 0 || isKnown()) return undefined;
  let unsubscribe = () => {};
  const known = new Promise<void>((resolve) => {
    unsubscribe = directory.subscribe(() => isKnown() && resolve());
  });
  return withTimeout(known, STATES_TIMEOUT_MS, () => undefined).finally(unsubscribe);
}

/** Returns those of the selected connectors that the agent can call now, with the names that the menu shows. */
export function usableConnectors(
  selectedIds: readonly string[],
  { definitions, states, directory }: Pick<ConnectorDirectoryState, 'definitions' | 'states' | 'directory'>,
): PickedConnector[] {
  const usable = connectedConnectorDefinitions(states, directory, definitions);
  return selectedIds.flatMap((id) => {
    const { name = id, skillName } = usable.find((definition) => definition.id === id) ?? {};
    return skillName && isConnectorConnected(states[id]) ? { id, name, skillName } : [];
  });
}
