import { create, type StoreApi, type UseBoundStore } from 'zustand';
import type { ZarnApi } from '#shared/bridge/contract';
import type { ConnectorDefinition, ConnectorDirectory, ConnectorState } from '#shared/connectors/connectors';
import {
  CONNECTOR_SNAPSHOT_PREFIX,
  CONNECTOR_SNAPSHOT_VERSION,
  readConnectorSnapshot,
} from '#shared/connectors/directory';
import { errorMessage } from '#shared/lib/errors';
import { type PageStorage, writeStored } from '../page-storage.ts';
import type { UserSwitch } from '../user-switch.ts';

export type ConnectorStates = Record<string, ConnectorState>;
export type ConnectorPhase = 'idle' | 'installing' | 'logging-in' | 'unbinding';

export interface ConnectorDirectoryState {
  /** The built-in connectors and the installed packages. */
  definitions: ConnectorDefinition[];
  directory?: ConnectorDirectory;
  /** Why the last `refresh` failed. Empty if it didn't. */
  directoryError: string;
  states: ConnectorStates;
  /** Why the last `refreshInstalled` failed. Empty if it didn't. */
  installedLoadError: string;
  /** Whether any `refreshInstalled` has ended. */
  installedLoaded: boolean;
  /** What runs for each connector. Shared, so that a sign-in can be cancelled from another page than it began on. */
  phase: Partial<Record<string, ConnectorPhase>>;
  /** The signed-in user's id. */
  user?: string;
  /** Changes with the user. A flow drops its results if it has changed since the flow began. */
  sessionGeneration: number;
  /** Reloads the definitions and the directory. Never rejects. */
  refresh(): Promise<void>;
  /** Reloads the states. Never rejects. */
  refreshInstalled(): Promise<void>;
  /** Installs a package first, because only its newest signed manifest says what the user has to enter. */
  prepareDefinition(id: string): Promise<PreparedConnector>;
  updateStates(change: (states: ConnectorStates) => ConnectorStates): void;
  setPhase(id: string, phase: ConnectorPhase): void;
}

export interface PreparedConnector {
  definition: ConnectorDefinition;
  /** The state of an installed package. Absent for a built-in connector, whose install needs what the user enters. */
  installed?: ConnectorState;
}

export type ConnectorDirectoryStore = UseBoundStore<StoreApi<ConnectorDirectoryState>>;

const EMPTY = {
  definitions: [],
  directory: undefined,
  directoryError: '',
  states: {},
  installedLoadError: '',
  installedLoaded: false,
  phase: {},
};

export function isConnectorConnected(state: ConnectorState | undefined): boolean {
  return !!state?.installed && state.bound && !state.disabled;
}

/** A sign-in that waits for the user may have begun before the window was reloaded. */
export function connectorPhase(
  { phase, states }: Pick<ConnectorDirectoryState, 'phase' | 'states'>,
  id: string,
): ConnectorPhase {
  return states[id]?.authorizationUrl ? 'logging-in' : (phase[id] ?? 'idle');
}

/** What a running sign-in asks the user to do, if that is known. */
export function authorizationHint(state: ConnectorState | undefined): string | undefined {
  return state?.authorizationCode && `请在打开的页面中输入授权码 ${state.authorizationCode}`;
}

export function isConnectorBusy(phase: ConnectorPhase = 'idle'): boolean {
  return phase !== 'idle';
}

export function createConnectorDirectoryStore(
  zarn: Pick<ZarnApi, 'connectors'>,
  storage: PageStorage,
  userSwitch: UserSwitch,
): ConnectorDirectoryStore {
  const store = create<ConnectorDirectoryState>()((set, get) => {
    /** Returns a `set` that does nothing once the user has changed. */
    function setForUser(): (change: Partial<ConnectorDirectoryState>) => void {
      const { sessionGeneration } = get();
      return (change) => void (get().sessionGeneration === sessionGeneration && set(change));
    }

    async function loadDefinitions(): Promise<ConnectorDefinition[]> {
      const apply = setForUser();
      const definitions = await zarn.connectors.definitions();
      apply({ definitions });
      return definitions;
    }

    async function loadDirectory(): Promise<void> {
      const apply = setForUser();
      const { scope, result } = await zarn.connectors.loadDirectory();
      if (result.kind === 'success') {
        const { directory } = result;
        const snapshot = { version: CONNECTOR_SNAPSHOT_VERSION, scope, directory };
        writeStored(storage, CONNECTOR_SNAPSHOT_PREFIX + scope, snapshot);
        return apply({ directory });
      }
      if (result.kind === 'outdated') {
        apply({ directory: result.directory });
        throw new Error('连接器目录刷新失败，显示的是上次的内容');
      }
      const directory = readConnectorSnapshot(storage, scope);
      if (!directory) throw new Error('本机保存的连接器目录已失效，请稍后重试');
      apply({ directory });
    }

    const requests = userSwitch.user.own(() => ({
      refresh: undefined as Promise<void> | undefined,
      listsSent: 0,
      newestListShown: 0,
    }));

    return {
      ...EMPTY,
      sessionGeneration: 0,
      refresh() {
        const own = requests();
        const apply = setForUser();
        set({ directoryError: '' });
        own.refresh ??= Promise.all([loadDefinitions(), loadDirectory()])
          .then(() => '', errorMessage)
          .then((directoryError) => {
            own.refresh = undefined;
            apply({ directoryError });
          });
        return own.refresh;
      },
      async refreshInstalled() {
        const own = requests();
        const apply = setForUser();
        const number = ++own.listsSent;
        const change = await zarn.connectors.list().then(
          (list) => ({ states: Object.fromEntries(list.map((state) => [state.id, state])), installedLoadError: '' }),
          (error: unknown) => ({ installedLoadError: errorMessage(error) }),
        );
        if (number < own.newestListShown) return;
        own.newestListShown = number;
        apply({ ...change, installedLoaded: true });
      },
      async prepareDefinition(id) {
        const { signal } = userSwitch.user;
        const find = (definitions: ConnectorDefinition[]) => definitions.find((definition) => definition.id === id);
        if (!get().directory) await get().refresh();
        let definition = find(get().definitions) ?? find(await loadDefinitions());
        signal.throwIfAborted();
        const hasPack = get().directory?.entries.some((entry) => entry.id === id && entry.packUrl);
        let installed: ConnectorState | undefined;
        if (hasPack || definition?.installationSource === 'package') {
          const state = await zarn.connectors.install(id);
          if (state.packageVersion) installed = state;
          definition = find(await loadDefinitions());
        }
        if (!definition) throw new Error('该连接器暂未提供安装包');
        return { definition, installed };
      },
      updateStates: (change) => set({ states: change(get().states) }),
      setPhase: (id, phase) => set({ phase: { ...get().phase, [id]: phase } }),
    };
  });

  userSwitch.register({
    reset: () =>
      store.setState(({ sessionGeneration }) => ({
        ...EMPTY,
        user: undefined,
        sessionGeneration: sessionGeneration + 1,
      })),
    init: () => store.setState({ user: String(userSwitch.lastUid) }),
  });
  return store;
}
