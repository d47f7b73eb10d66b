import { useEffect } from 'react';
import type { Environment } from '#shared/chat/chat';
import { newTaskEnvironment } from '../store/environment.ts';
import { useAppStore } from '../store/index.ts';

/** A little longer than the local controls take to fold away. */
const CLOUD_SWITCH_DELAY_MS = 240;

/** The environment that the composer shows, and the user's choice of another. */
export function useEnvironmentChoice() {
  const environment = useAppStore(newTaskEnvironment);
  const switching = useAppStore((state) => state.environmentSwitching);
  const planned = useAppStore((state) => state.plannedEnvironment);

  // The plan is in the store, so that a task which is sent before the switch begins goes to the cloud too.
  useEffect(() => {
    if (!planned) return;
    const { planEnvironment, setEnvironment } = useAppStore.getState();
    const timer = setTimeout(() => {
      void setEnvironment(planned);
      planEnvironment(undefined);
    }, CLOUD_SWITCH_DELAY_MS);
    return () => {
      clearTimeout(timer);
      planEnvironment(undefined);
    };
  }, [planned]);

  function changeEnvironment(target: Environment): void {
    if (target === environment || switching) return;
    const { planEnvironment, setEnvironment, setModel } = useAppStore.getState();
    setModel('auto');
    planEnvironment(target === '云端' ? target : undefined);
    if (target === '本地') void setEnvironment(target);
  }

  return { environment, switching, changeEnvironment };
}
