import { useEffect, useState } from 'react';
import type { Environment } from '#shared/chat/chat';
import { newTaskEnvironment } from '../store/environment.ts';
import { useAppStore } from '../store/index.ts';

/** A little longer than the local controls take to fold away. */
const CLOUD_SWITCH_DELAY_MS = 240;

/** The environment that the composer shows: the user's pick until its switch has ended, and the store's otherwise. */
export function useEnvironmentChoice() {
  const active = useAppStore(newTaskEnvironment);
  const switching = useAppStore((state) => state.environmentSwitching);
  const planned = useAppStore((state) => state.plannedEnvironment);
  const [picked, setPicked] = useState<Environment>();
  const environment = picked ?? active;

  // The plan is in the store, so that a task which is sent before the switch begins goes to the cloud too.
  useEffect(() => {
    if (!planned) return;
    const { planEnvironment } = useAppStore.getState();
    const timer = setTimeout(() => {
      planEnvironment(undefined);
      void switchTo(planned);
    }, CLOUD_SWITCH_DELAY_MS);
    return () => {
      clearTimeout(timer);
      planEnvironment(undefined);
    };
  }, [planned]);

  async function switchTo(target: Environment): Promise<void> {
    await useAppStore.getState().setEnvironment(target);
    setPicked(undefined);
  }

  function changeEnvironment(target: Environment): void {
    if (target === environment || switching) return;
    setPicked(target);
    const { planEnvironment, setModel } = useAppStore.getState();
    setModel('auto');
    planEnvironment(target === '云端' ? target : undefined);
    if (target === '本地') void switchTo(target);
  }

  return { environment, switching, changeEnvironment };
}
