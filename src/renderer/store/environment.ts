import type { FrameworkId, FrameworkListItem } from '#shared/agent/runtime';
import type { Environment } from '#shared/chat/chat';
import { withTimeout } from '#shared/lib/async';
import { friendlyEnvironmentError } from '../bridge/errors.ts';
import type { StoreContext } from './context.ts';
import { writeStored } from './page-storage.ts';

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
  environmentSwitchIntent?: SwitchIntent;
  /** Why the last switch failed. */
  envError: string;
  activeFrameworkId: FrameworkId;
  /** The local framework to return to from the cloud. */
  preferredLocalId: FrameworkId;
  /** Never rejects; a failure is shown as a toast. Does nothing while another switch is running. */
  setEnvironment(environment: Environment, intent?: SwitchIntent): Promise<void>;
  /** Like `setEnvironment`, but waits for a running switch first. Resolves to whether the environment is active. */
  enterEnvironment(environment: Environment, intent?: SwitchIntent): Promise<boolean>;
  /** Takes the environment from the core's active framework. Never rejects. */
  refreshEnvironment(): Promise<void>;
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

  function followCore(frameworks: FrameworkListItem[]): void {
    const active = frameworks.find((framework) => framework.active);
    if (active && !get().environmentSwitching) activate(active.id);
  }

  function activate(activeFrameworkId: FrameworkId): void {
    const environment = activeFrameworkId === 'cloud' ? '云端' : '本地';
    const preferredLocalId = environment === '本地' ? activeFrameworkId : get().preferredLocalId;
    set({ environment, activeFrameworkId, preferredLocalId, envError: '' });
    writeStored(storage, ENVIRONMENT_KEY, environment);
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
    get().setModel('auto');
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
    activate(frameworkId);
    void get().refreshQuestions();
    if (target === '本地') get().ensureLocalWorkspaceSelected();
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
    setEnvironment,
    refreshEnvironment,
    async enterEnvironment(target, intent) {
      if (get().environmentSwitching) await withTimeout(lastSwitch, SWITCH_WAIT_MS, () => undefined);
      await setEnvironment(target, intent);
      return get().environment === target;
    },
  };
}
