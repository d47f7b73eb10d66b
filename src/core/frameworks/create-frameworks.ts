import { join } from 'node:path';
import type { Feature, Logger } from '#core/base';
import { e2aTransportMode, type Runtime } from '#core/runtime';
import type { WorkspaceService } from '#core/workspaces';
import { AGENT_SESSIONS_DIR, CRON_JOBS_FILE } from '#shared/agent/agent-files';
import { type BridgeHandlers, type Broadcast, IPC } from '#shared/bridge/contract';
import { FrameworkService, type FrameworkServiceDeps } from './framework-service.ts';
import { RezuveVovizFramework, type RezuveVovizFrameworkDeps } from './local/framework.ts';
import { connectGatewayCronJobRpc } from './local/gateway/cron-rpc.ts';
import { createE2aFrameSink } from './local/link/frame-log.ts';
import { FrameworkRegistry } from './registry.ts';

export interface FrameworksDeps
  extends Pick<FrameworkServiceDeps, 'onEvent' | 'withholdRejected'>, Pick<RezuveVovizFrameworkDeps, 'fileChecks'> {
  log: Logger;
  runtime: Runtime;
  workspaces: WorkspaceService;
  broadcast: Broadcast;
}

interface Frameworks extends Feature {
  service: FrameworkService;
  handlers: Pick<BridgeHandlers, 'framework'>;
}

/** Creates the framework service and wires up the local agent's framework. */
export function createFrameworks(deps: FrameworksDeps): Frameworks {
  const { log, runtime, workspaces, fileChecks, broadcast } = deps;
  const { service } = runtime;
  const registry = new FrameworkRegistry();
  registry.onActiveChange(() => broadcast(IPC.framework.changed, registry.list()));

  const frameworks = new FrameworkService({
    registry,
    log,
    runtime: service,
    withholdRejected: deps.withholdRejected,
    onEvent: deps.onEvent,
    createLocalFramework: (sink, user) =>
      new RezuveVovizFramework({
        sink,
        log,
        getAgent: () => runtime.getAgent(user),
        startAgent: () => service.ensureRunning(),
        permissions: runtime.permissions,
        getModelCatalog: () => runtime.catalogs.getModelCatalog(),
        sessionsDir: join(service.workspaceDir(), AGENT_SESSIONS_DIR),
        scheduling: {
          recordsDir: user.root,
          cronJobsPath: join(service.workspaceDir(), CRON_JOBS_FILE),
          workspaces,
          signal: user.signal,
          async createCronRpc(events, signal) {
            await service.ensureRunning();
            if (!service.isRunning()) throw new Error('本地服务未运行');
            const endpoints = runtime.cronChannelEndpoints();
            return connectGatewayCronJobRpc(endpoints, events, AbortSignal.any([signal, user.signal]));
          },
        },
        fileChecks,
        transport: e2aTransportMode(),
        ...(runtime.isFrameLogEnabled && { onFrame: createE2aFrameSink(log) }),
      }),
  });
  return {
    service: frameworks,
    handlers: { framework: { list: () => registry.list(), switch: (id) => frameworks.switchFramework(id) } },
    userAreas: [frameworks],
    async onSignIn(signal) {
      await service.ensureRunning();
      if (signal.aborted) return;
      if (await frameworks.connectRezuveVoviz()) log.info('框架连接成功（本地 RezuveVoviz AgentServer）');
    },
    dispose: () => frameworks.disconnect(),
  };
}
