import { useEffect, useRef, useState } from 'react';
import type { Environment } from '#shared/chat/chat';
import { useAppStore } from '../store/index.ts';

/** A little longer than the local controls take to fold away. */
const CLOUD_SWITCH_DELAY_MS = 240;

/** The environment that the composer shows: the user's pick until its switch has ended, and the store's otherwise. */
export function useEnvironmentChoice() {
  const active = useAppStore((state) => state.environment);
  const switching = useAppStore((state) => state.environmentSwitching);
  const [picked, setPicked] = useState<Environment>();
  const cloudTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(cloudTimer.current), []);
  const environment = picked ?? active;

  async function switchTo(target: Environment): Promise<void> {
    await useAppStore.getState().setEnvironment(target);
    setPicked(undefined);
  }

  function changeEnvironment(target: Environment): void {
    if (target === environment || switching) return;
    clearTimeout(cloudTimer.current);
    setPicked(target);
    if (target === '本地') void switchTo(target);
    else cloudTimer.current = setTimeout(() => void switchTo(target), CLOUD_SWITCH_DELAY_MS);
  }

  return { environment, switching, changeEnvironment };
}
