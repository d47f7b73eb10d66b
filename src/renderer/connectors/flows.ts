import { createStore } from 'zustand';
import type { ZarnApi } from '#shared/bridge/contract';
import type { ConnectorState } from '#shared/connectors/connectors';
import { errorCode, errorMessage } from '#shared/lib/errors';
import {
  type ConnectorDirectoryStore,
  type ConnectorPhase,
  isConnectorBusy,
} from '../store/connectors/directory-store.ts';
import { without } from '../store/records.ts';

/** What the card of a connector says about newer versions. */
interface UpdateNotice {
  text: string;
  /** The version that connecting again activates. */
  newVersion?: string;
}

/** What one page knows about its own flows, by connector id. */
interface WorkingSet {
  error: Partial<Record<string, string>>;
  update: Partial<Record<string, UpdateNotice>>;
  confirmingUnbind: Partial<Record<string, boolean>>;
  /** The connector whose credential prompt is open. */
  credentialRequest: string | undefined;
  /** The connector whose prerequisite prompt is open. */
  pathRequest: string | undefined;
}

type PromptRequest = Partial<Pick<WorkingSet, 'credentialRequest' | 'pathRequest'>>;

/** Awaits a request, and throws if the user has changed meanwhile. */
type Current = <T>(request: Promise<T>) => Promise<T>;

interface FlowDeps {
  connectors: ZarnApi['connectors'];
  store: ConnectorDirectoryStore;
  showToast(text: string, durationMs: number): void;
}

const IDLE: WorkingSet = {
  error: {},
  update: {},
  confirmingUnbind: {},
  credentialRequest: undefined,
  pathRequest: undefined,
};

/** Connects, unbinds and switches connectors. A flow that outlives its user changes nothing. */
export function createConnectorFlows({ connectors, store, showToast }: FlowDeps) {
  const workingSet = createStore(() => IDLE);
  const shared = store.getState;
  const put = <Key extends 'error' | 'update' | 'confirmingUnbind'>(
    key: Key,
    id: string,
    value: WorkingSet[Key][string],
  ) => workingSet.setState((current) => ({ [key]: { ...current[key], [id]: value } }));
  const storeState = (id: string, state: ConnectorState | undefined) =>
    shared().updateStates((states) => (state ? { ...states, [id]: state } : without(states, id)));
  const nameOf = (id: string) => shared().definitions.find((definition) => definition.id === id)?.name ?? id;
  let isPageOpen = true;
  /** These follow the open prompt. In its place, they would get the secret that the user is typing there. */
  const nextRequests: PromptRequest[] = [];
  function setRequest(request: PromptRequest): void {
    const { credentialRequest, pathRequest } = workingSet.getState();
    const isOpening = Boolean(request.credentialRequest ?? request.pathRequest);
    if (isOpening && (credentialRequest ?? pathRequest)) nextRequests.push(request);
    else workingSet.setState(isOpening ? request : { ...request, ...nextRequests.shift() });
  }
  const setCredentialRequest = (id: string | undefined) => setRequest({ credentialRequest: id });
  const setPathRequest = (id: string | undefined) => setRequest({ pathRequest: id });
  const cancelUnbindConfirm = (id: string) => put('confirmingUnbind', id, false);

  /** Resolves to whether `work` succeeded. */
  async function flow(
    id: string,
    work: (current: Current) => Promise<void>,
    onEnd?: (succeeded: boolean) => void,
  ): Promise<boolean> {
    const { sessionGeneration } = shared();
    const isStale = () => shared().sessionGeneration !== sessionGeneration;
    let failure: unknown;
    await work(async (request) => {
      const result = await request;
      if (isStale()) throw new Error('The user has changed');
      return result;
    }).catch((error: unknown) => (failure = error));
    if (isStale()) return false;
    if (failure !== undefined) report(id, failure);
    onEnd?.(failure === undefined);
    return failure === undefined;
  }

  /** Users leave the page while they sign in elsewhere, and would never learn why it failed. */
  function report(id: string, failure: unknown): void {
    // The user cancelled it.
    if (errorCode(failure) === 'CONNECTOR_CANCELLED') return;
    const text = errorMessage(failure);
    put('error', id, text);
    if (!isPageOpen) showToast(`「${nameOf(id)}」操作失败：${text}`, 6000);
  }

  function withWarningShown(state: ConnectorState): ConnectorState {
    if (state.warning) showToast(state.warning, 6000);
    return state;
  }

  /** Only the work on a signed package can be cancelled. */
  function canCancel(id: string): boolean {
    const { definitions, directory, states } = shared();
    if (definitions.some((definition) => definition.id === id && definition.installationSource === 'package'))
      return true;
    return !states[id]?.installed && !!directory?.entries.some((entry) => entry.id === id && entry.packUrl);
  }

  async function tryToConnect(id: string, current: Current, credential?: string, cltZipPath?: string): Promise<void> {
    const { definition, installed } = await current(shared().prepareDefinition(id));
    // An update keeps the sign-in.
    if (installed?.bound) return storeState(id, installed);
    const { credentialInput, connectionFields, prereqInput, noAuth } = definition;
    if ((credentialInput || connectionFields?.length) && credential === undefined) return setCredentialRequest(id);
    const lacksPrereq = prereqInput && shared().states[id]?.prereqReady === false;
    if (lacksPrereq && cltZipPath === undefined) return setPathRequest(id);
    const install = () => current(connectors.install(id, cltZipPath ? { cltZipPath } : undefined));
    let state = withWarningShown(installed ?? (await install()));
    if (!noAuth) {
      shared().setPhase(id, 'logging-in');
      state = withWarningShown(await current(connectors.login(id, credential)));
    }
    storeState(id, state);
  }

  /** Shows the phase on the connector's card until `work` ends. */
  async function runPhase(
    id: string,
    phase: ConnectorPhase,
    work: (current: Current) => Promise<void>,
    onEnd?: () => void,
  ): Promise<void> {
    put('error', id, '');
    put('update', id, undefined);
    shared().setPhase(id, phase);
    await flow(id, work, () => {
      onEnd?.();
      shared().setPhase(id, 'idle');
    });
  }

  /** An empty `cltZipPath` means that the user skipped the prerequisite. */
  async function connect(id: string, credential?: string, cltZipPath?: string): Promise<void> {
    if (!shared().user) return;
    await runPhase(id, 'installing', async (current) => {
      const attempt = () => tryToConnect(id, current, credential, cltZipPath);
      await attempt().catch(async (error: unknown) => {
        if (errorCode(error) !== 'CONNECTOR_BUSY' || !canCancel(id)) throw error;
        // It has been waiting for a sign-in since before the page was reloaded.
        await current(connectors.cancel(id));
        await attempt();
      });
    });
  }

  /** Returns to the version before the last update. */
  const rollBack = (id: string) =>
    runPhase(id, 'installing', async (current) => storeState(id, await current(connectors.rollback(id))));

  /** The user didn't ask for it, so a failure is a notice rather than the connector's error. */
  async function checkUpdate(id: string): Promise<void> {
    const { sessionGeneration, phase, directory, refresh } = shared();
    if (isConnectorBusy(phase[id])) return;
    // The core finds the package through the directory.
    if (!directory) await refresh();
    const notice = await connectors.checkUpdate(id).then(
      ({ warning, newVersion }): UpdateNotice | undefined => (warning ? { text: warning, newVersion } : undefined),
      (error: unknown) => {
        const gaveWay = ['CONNECTOR_BUSY', 'CONNECTOR_CANCELLED'].includes(errorCode(error) ?? '');
        return gaveWay ? undefined : { text: `检查更新失败：${errorMessage(error)}` };
      },
    );
    const isCurrent = shared().sessionGeneration === sessionGeneration && !isConnectorBusy(shared().phase[id]);
    if (notice && isCurrent) put('update', id, notice);
  }

  async function unbind(id: string): Promise<void> {
    if (!shared().user) return;
    const work = async (current: Current) => storeState(id, withWarningShown(await current(connectors.unbind(id))));
    await runPhase(id, 'unbinding', work, () => cancelUnbindConfirm(id));
  }

  async function setEnabled(id: string, enabled: boolean): Promise<boolean> {
    const { user, states } = shared();
    if (!user) return false;
    const before = states[id];
    put('error', id, '');
    storeState(id, { id, installed: false, bound: false, ...before, disabled: !enabled });
    return flow(
      id,
      async (current) => {
        storeState(id, await current(connectors.setEnabled(id, enabled)));
        if (!enabled) showToast(`「${nameOf(id)}」已禁用`, 3000);
      },
      (succeeded) => void (succeeded || storeState(id, before)),
    );
  }

  const actions = {
    setCredentialRequest,
    setPathRequest,
    connect,
    rollBack,
    checkUpdate,
    unbind,
    setEnabled,
    /** The phase ends with the flow that was cancelled. */
    cancel: (id: string) => flow(id, () => connectors.cancel(id)),
    canCancel,
    toggleUnbindConfirm: (id: string) => put('confirmingUnbind', id, !workingSet.getState().confirmingUnbind[id]),
    cancelUnbindConfirm,
  };
  /** Returns the function to call when the page closes. */
  function openPage(): () => void {
    isPageOpen = true;
    return () => void (isPageOpen = false);
  }
  function reset(): void {
    nextRequests.length = 0;
    workingSet.setState(IDLE);
  }
  return { workingSet, actions, openPage, reset };
}
