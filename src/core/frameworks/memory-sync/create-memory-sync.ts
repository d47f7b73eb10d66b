import type { Feature, UserScope } from '#core/base';
import { delay, withTimeout } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import type { CloudChatClient } from '../cloud/client/client.ts';
import type { MemorySyncCoordinator } from './coordinator.ts';
import type { MemorySyncEnvironment } from './open-sync.ts';
import { MemorySyncSettingsStore } from './settings.ts';

/** The longest that sync waits for the local agent, which starts the memory sidecar. */
const AGENT_START_WAIT_MS = 120_000;
/** As long as a cycle. */
const RETRY_MS = 30 * 60_000;

export interface MemorySyncFeatureDeps extends Omit<MemorySyncEnvironment, 'transport'> {
  client: Pick<CloudChatClient, 'getState' | 'sendMemoryQuery' | 'cancelMemoryQueries'>;
}

/** Keeps the personal memory in step with the cloud, for a user whose settings file switches that on. */
export function createMemorySync({ client, ...deps }: MemorySyncFeatureDeps) {
  const transport: MemorySyncEnvironment['transport'] = {
    // A query opens the connection itself, so an address is enough.
    isReady: () => client.getState().ready,
    sendMemoryQuery: (...query) => client.sendMemoryQuery(...query),
    cancelMemoryQueries: (reason) => client.cancelMemoryQueries(reason),
  };
  let user: UserScope | undefined;
  let attempt = new AbortController();
  let starting: Promise<void> | undefined;
  let coordinator: MemorySyncCoordinator | undefined;

  /** Resolves once nothing more is written into the user's folder. */
  const stopMemorySync = async () => {
    const [started, running] = [starting, coordinator];
    attempt.abort();
    coordinator = undefined;
    await Promise.all([running?.stop(), started]);
  };

  const startFor = async (scope: UserScope, signal: AbortSignal) => {
    const settings = new MemorySyncSettingsStore(scope.root);
    while ((await settings.isEnabled()) && transport.isReady() && !signal.aborted) {
      try {
        await withTimeout(Promise.allSettled([deps.runtime.ensureRunning()]), AGENT_START_WAIT_MS, () => [], signal);
        const { openMemorySync } = await import('./open-sync.ts');
        const opened = await openMemorySync({ ...deps, transport }, scope, settings, signal);
        if (signal.aborted) return;
        coordinator = opened;
        return void opened.start();
      } catch (error) {
        if (signal.aborted) return;
        deps.log.warn(`[memory-sync] 云端记忆同步不可用，跳过本周期: ${errorMessage(error)}`);
      }
      // The user may have signed in without a network.
      await delay(RETRY_MS, signal).catch(() => undefined);
    }
  };

  const startMemorySyncForActiveUser = () => {
    const stopped = stopMemorySync();
    const scope = user;
    if (!scope) return;
    attempt = new AbortController();
    const signal = AbortSignal.any([attempt.signal, scope.signal]);
    starting = stopped.then(() => startFor(scope, signal));
  };

  const feature = {
    userAreas: [
      {
        enter: async (scope) => void (user = scope),
        leave() {
          user = undefined;
          return stopMemorySync();
        },
      },
    ],
    onSignIn: startMemorySyncForActiveUser,
    onSignOut: stopMemorySync,
    dispose: stopMemorySync,
  } satisfies Feature;
  return { ...feature, stopMemorySync, startMemorySyncForActiveUser };
}
