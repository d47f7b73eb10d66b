import { create, type StoreApi, type UseBoundStore } from 'zustand';
import type { RuntimeHealth } from '#shared/agent/runtime';
import type { ZarnApi } from '#shared/bridge/contract';

export interface HealthState {
  /** State of the local agent. Undefined until the core reports it. */
  health?: RuntimeHealth;
  refreshHealth(): Promise<void>;
  /** Calls the listener after each start or restart of the agent. */
  onAgentStarted(listener: () => void): void;
}

export function createHealthStore(zarn: ZarnApi): UseBoundStore<StoreApi<HealthState>> {
  return create<HealthState>()((set, get) => {
    const startListeners: (() => void)[] = [];
    zarn.rezuvevoviz.onHealthChanged((health) => {
      const hasStarted = health.phase === 'running' && get().health?.phase !== 'running';
      set({ health });
      if (hasStarted) for (const listener of startListeners) listener();
    });
    return {
      refreshHealth: () =>
        zarn.rezuvevoviz.health().then(
          (health) => set({ health }),
          () => undefined,
        ),
      onAgentStarted: (listener) => void startListeners.push(listener),
    };
  });
}
