import type { Log } from '#core/app';
import type { FrameworkService } from '#core/frameworks';
import type { AreaHandlers } from '#shared/bridge/contract';
import { auditOperation } from './bridge/audit-operation.ts';

export interface AgentHandlersDeps {
  frameworks: Pick<FrameworkService, 'local'>;
  log: Log;
}

interface AgentHandlers {
  skills: AreaHandlers<'skills'>;
  experts: AreaHandlers<'experts'>;
  memory: AreaHandlers<'memory'>;
}

/** What the agent can do and what it remembers. */
export function createAgentHandlers({ frameworks, log }: AgentHandlersDeps): AgentHandlers {
  const audited = <T>(type: 'skill' | 'expert', operation: string, id: string, run: () => Promise<T>) =>
    auditOperation(log, { event: `${type}.${operation}`, target: { type, id } }, run);
  return {
    skills: {
      list: async () => frameworks.local().skills.list(),
      getDetail: async (id) => frameworks.local().skills.getDetail(id),
      install: (slug) => audited('skill', 'install', slug, async () => frameworks.local().skills.install(slug)),
      uninstall: (id) => audited('skill', 'uninstall', id, async () => frameworks.local().skills.uninstall(id)),
      setEnabled: async (id, enabled) => frameworks.local().skills.setEnabled(id, enabled),
    },
    experts: {
      list: async (source) => frameworks.local().experts.list(source),
      install: (id) => audited('expert', 'install', id, async () => frameworks.local().experts.install(id)),
      load: async (...choice) => frameworks.local().experts.load(...choice),
      unload: async (conversationId) => frameworks.local().experts.unload(conversationId),
      getTeamSnapshot: async (conversationId) => frameworks.local().experts.getTeamSnapshot(conversationId),
      getTeamHistory: async (conversationId) => frameworks.local().experts.getTeamHistory(conversationId),
    },
    memory: {
      getSettings: async () => frameworks.local().memory.getSettings(),
      setSettings: async (enabled) => frameworks.local().memory.setSettings(enabled),
      getProfile: async () => frameworks.local().memory.getProfile(),
      resetProfile: () =>
        auditOperation(log, { event: 'memory.reset-profile' }, async () => frameworks.local().memory.resetProfile()),
      modifyProfile: async (change) => frameworks.local().memory.modifyProfile(change),
    },
  };
}
