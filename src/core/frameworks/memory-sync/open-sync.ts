import { join } from 'node:path';
import type { Log, UserScope } from '#core/base';
import type { Runtime } from '#core/runtime';
import { delay } from '#shared/lib/async';
import { FUSED_GLOBAL_MEMORY_FILE_NAME } from '#shared/mirror/protocol';
import { MEMORY_LIMITS, MemoryCloudAdapter, type MemoryTransport } from './cloud-adapter.ts';
import { MemorySyncCoordinator, type MemorySyncDeps } from './coordinator.ts';
import { FusedMemoryFileStore } from './fused-file.ts';

const PROBE_TIMEOUT_MS = 15_000;
const SIDECAR_POLLS = 40;
const SIDECAR_POLL_MS = 250;

export interface MemorySyncEnvironment {
  log: Log;
  transport: MemoryTransport;
  runtime: Pick<Runtime['service'], 'ensureRunning' | 'getMemory'>;
  deviceId(): Promise<string>;
}

/** Fetches the fused summary once, and throws if the cloud can't serve it. The coordinator is not started yet. */
export async function openMemorySync(
  { log, transport, runtime, deviceId }: MemorySyncEnvironment,
  user: UserScope,
  settings: MemorySyncDeps['settings'],
  signal: AbortSignal,
): Promise<MemorySyncCoordinator> {
  const cloud = new MemoryCloudAdapter(transport, { deviceId: await deviceId(), deviceType: 'windows_pc' });
  const filePath = join(user.root, 'ostrum', FUSED_GLOBAL_MEMORY_FILE_NAME);
  const fusedFile = new FusedMemoryFileStore({ filePath, maxBytes: MEMORY_LIMITS.fusedSummary, log });
  const fused = await cloud.fetchFused({
    timeoutMs: PROBE_TIMEOUT_MS,
    requestId: `memory-sync-probe-${Date.now()}`,
    signal,
  });
  signal.throwIfAborted();
  if (fused.kind === 'found') await fusedFile.replace(fused.summaryMarkdown);

  const load: MemorySyncDeps['load'] = async (request) => {
    const memory = runtime.getMemory();
    if (!memory || !(await memory.probe())) throw new Error('Ostrum 资源不可用');
    // The agent starts the sidecar, so it may not be listening yet on the first run.
    for (let poll = 0; poll < SIDECAR_POLLS && !(await memory.healthCheck()); poll += 1) {
      await delay(SIDECAR_POLL_MS, request.signal);
    }
    return memory.globalMemoryLoad(request);
  };
  return new MemorySyncCoordinator({ userId: user.uid, cloud, fusedFile, settings, load, log });
}
