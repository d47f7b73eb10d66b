import type { CloudState, FrameworkId, FrameworkListItem } from '#shared/agent/runtime';
import type { Environment } from '#shared/chat/chat';
import { withTimeout } from '#shared/lib/async';
import { friendlyEnvironmentError } from '../bridge/errors.ts';
import type { StoreContext } from './context.ts';
import { readStored, writeStored } from './page-storage.ts';

export const ENVIRONMENT_KEY = 'zarn.environment';

/** The core may announce a switch shortly after it has resolved. */
const SESSION_INTENT_MS = 800;
const SWITCH_WAIT_MS = 2000;

/** "picker" is the user's own choice; "session" follows from opening a conversation of the other environment. */
type SwitchIntent = 'picker' | 'session';

export interface EnvironmentSlice {
  /** Where new tasks run. */
  environment: Environment;
  environmentSwitching: boolean;
  pendingEnvironment?: Environment;
  /** Picked by the user, whose switch is about to begin. */
  plannedEnvironment?: Environment;
  environmentSwitchIntent?: SwitchIntent;
  /** Why the last switch failed. */
  envError: string;
  activeFrameworkId: FrameworkId;
  /** The local framework to return to from the cloud. */
  preferredLocalId: FrameworkId;
  /** Undefined until the cloud is first chosen. */
  cloudState?: CloudState;
  /** Whether the active framework has a model. Always true in the cloud. */
  modelConfigured: boolean;
  planEnvironment(environment: Environment | undefined): void;
  /** Never rejects; a failure is shown as a toast. Does nothing while another switch is running. */
  setEnvironment(environment: Environment, intent?: SwitchIntent): Promise<void>;
  /** Like `setEnvironment`, but waits for a running switch first. Resolves to whether the environment is active. */
  enterEnvironment(environment: Environment, intent?: SwitchIntent): Promise<boolean>;
  /** Takes the environment from the core's active framework. Never rejects. */
  refreshEnvironment(): Promise<void>;
  /** Returns to the cloud if the user last chose it for new tasks. Never rejects. */
  restoreEnvironment(): Promise<void>;
  refreshCloudState(): Promise<void>;
  refreshModelConfigured(): Promise<boolean>;
}

/** Where a new task would run: in the environment that the user has picked, even if the switch has not ended or begun. */
export function newTaskEnvironment({
  environment,
  pendingEnvironment = environment,
  plannedEnvironment = pendingEnvironment,
}: Pick<EnvironmentSlice, 'environment' | 'pendingEnvironment' | 'plannedEnvironment'>): Environment {
  return plannedEnvironment;
}

export function createEnvironmentSlice({ zarn, storage, get, set, user, showToast }: StoreContext): EnvironmentSlice {
  let lastSwitch = Promise.resolve();

  zarn.framework.onChanged((frameworks) => {
    void get().refreshQuestions();
    const { environmentSwitching, environmentSwitchIntent } = get();
    if (environmentSwitching) return;
    if (environmentSwitchIntent === 'session') set({ environmentSwitchIntent: undefined });
    else followCore(frameworks);
  });

  zarn.framework.onCloudStateChanged((cloudState) => set({ cloudState }));

  function followCore(frameworks: FrameworkListItem[]): void {
    const active = frameworks.find((framework) => framework.active);
    if (!active || get().environmentSwitching) return;
    activate(active.id);
    if (active.id === 'cloud') refreshCloudState().catch(() => undefined);
  }

  function activate(activeFrameworkId: FrameworkId, intent?: SwitchIntent): void {
    const environment = activeFrameworkId === 'cloud' ? '云端' : '本地';
    const preferredLocalId = environment === '本地' ? activeFrameworkId : get().preferredLocalId;
    set({ environment, activeFrameworkId, preferredLocalId, envError: '' });
    // Reading a cloud task doesn't choose the cloud for new tasks after the next start.
    if (environment === '本地' || intent === 'picker') writeStored(storage, ENVIRONMENT_KEY, environment);
    void refreshModelConfigured();
  }

  async function refreshCloudState(): Promise<void> {
    const { signal } = user;
    const cloudState = await zarn.framework.getCloudState();
    if (!signal.aborted) set({ cloudState });
  }

  async function refreshModelConfigured(): Promise<boolean> {
    const { signal } = user;
    const { activeFrameworkId } = get();
    const modelConfigured =
      activeFrameworkId === 'cloud' ||
      (await zarn.rezuvevoviz.getModelConfig().catch(() => undefined))?.configured === true;
    if (!signal.aborted && get().activeFrameworkId === activeFrameworkId) set({ modelConfigured });
    return modelConfigured;
  }

  async function refreshEnvironment(): Promise<void> {
    const { signal } = user;
    const switchBefore = lastSwitch;
    const frameworks = await zarn.framework.list().catch(() => []);
    if (!signal.aborted && lastSwitch === switchBefore) followCore(frameworks);
  }

  async function switchTo(target: Environment, intent: SwitchIntent): Promise<void> {
    const { signal } = user;
    const frameworkId = target === '云端' ? 'cloud' : get().preferredLocalId;
    set({ environmentSwitching: true, pendingEnvironment: target, environmentSwitchIntent: intent, envError: '' });
    const envError = await zarn.framework.switch(frameworkId).then(
      () => '',
      (error: unknown) => friendlyEnvironmentError(error, target),
    );
    if (signal.aborted) return;
    set({ environmentSwitching: false, pendingEnvironment: undefined });
    if (intent === 'session') setTimeout(clearIntent, SESSION_INTENT_MS);
    else clearIntent();
    if (envError) {
      showToast(envError, 2800);
      // The core may have changed its framework before it failed.
      await refreshEnvironment();
      if (!signal.aborted) set({ envError });
      return;
    }
    activate(frameworkId, intent);
    void get().refreshQuestions();
    if (target === '本地') get().ensureLocalWorkspaceSelected();
    else await refreshCloudState().catch((error: unknown) => showToast(friendlyEnvironmentError(error, target), 2800));
  }

  function clearIntent(): void {
    if (!get().environmentSwitching) set({ environmentSwitchIntent: undefined });
  }

  async function setEnvironment(target: Environment, intent: SwitchIntent = 'picker'): Promise<void> {
    const { environment, environmentSwitching, ensureLocalWorkspaceSelected } = get();
    if (target === environment && target === '本地') ensureLocalWorkspaceSelected();
    if (target === environment || environmentSwitching) return;
    lastSwitch = switchTo(target, intent);
    await lastSwitch;
  }

  return {
    environment: '本地',
    environmentSwitching: false,
    envError: '',
    activeFrameworkId: 'rezuvevoviz',
    preferredLocalId: 'rezuvevoviz',
    modelConfigured: true,
    planEnvironment: (plannedEnvironment) => set({ plannedEnvironment }),
    setEnvironment,
    refreshEnvironment,
    refreshCloudState,
    refreshModelConfigured,
    restoreEnvironment() {
      if (readStored(storage, ENVIRONMENT_KEY) !== '云端' || get().environmentSwitching) return refreshEnvironment();
      lastSwitch = switchTo('云端', 'picker');
      return lastSwitch;
    },
    async enterEnvironment(target, intent) {
      if (get().environmentSwitching) await withTimeout(lastSwitch, SWITCH_WAIT_MS, () => undefined);
      await setEnvironment(target, intent);
      return get().environment === target;
    },
  };
}
