/*
 * Passes the bridge's calls about the agent on to the framework service. A handler looks up the
 * framework when it runs, through `agent()` or `frameworks.cron(scope)`, so none is kept from one
 * call to the next. Installs, the profile reset, and creating, updating, removing or running a
 * scheduled task also go through `audited`, which wraps the work in an audit event. Notices of
 * missed runs come from `missed` instead of the framework.
 */
import { type Log, auditOperation } from '#core/base';
import type { FrameworkService } from '#core/frameworks';
import type { BridgeHandlers } from '#shared/bridge/contract';
import type { MissedEvents } from '../missed-events.ts';

export interface AgentHandlersDeps {
  frameworks: Pick<FrameworkService, 'cron' | 'getDovrinFramework'>;
  log: Log;
  missed: Pick<MissedEvents, 'takeNotices'>;
}

type AgentHandlers = Pick<BridgeHandlers, 'approvals' | 'askUser' | 'cron' | 'memory'> & {
  skills: Pick<BridgeHandlers['skills'], 'getDetail' | 'install'>;
  experts: Pick<BridgeHandlers['experts'], 'install' | 'load' | 'unload' | 'getTeamSnapshot' | 'getTeamHistory'>;
};

/** Handlers for the agent's approvals, questions, scheduled tasks, skills, experts and memory. */
export function createAgentHandlers({ frameworks, log, missed }: AgentHandlersDeps): AgentHandlers {
  const agent = () => frameworks.getDovrinFramework();
  // Names the event after its two parts: `audited('cron', 'remove', '7', run)` logs `cron.remove`
  // with the target `{ type: 'cron', id: '7' }`. Without an id the spread adds nothing, so the
  // event has no `target` key at all.
  const audited = <T>(type: string, operation: string, id: string | undefined, run: () => Promise<T>) =>
    auditOperation(log, { event: `${type}.${operation}`, ...(id && { target: { type, id } }) }, run);
  return {
    approvals: {
      list: () => agent().approvals.list(),
      resolve: (...args) => agent().approvals.resolve(...args),
    },
    askUser: {
      list: () => agent().askUser.list(),
      resolve: (...args) => agent().askUser.resolve(...args),
    },
    cron: {
      // `async` turns an error thrown while the scope's service is looked up into a rejected
      // promise, so the caller has one way of failing to handle.
      list: async (scope) => frameworks.cron(scope).list(),
      // The task has no id to log before it exists. Its scope travels inside the task, not as an
      // argument of its own.
      create: (task) => audited('cron', 'create', undefined, async () => frameworks.cron(task.scope).create(task)),
      update: (id, patch, scope) => audited('cron', 'update', id, async () => frameworks.cron(scope).update(id, patch)),
      remove: (id, scope) => audited('cron', 'remove', id, async () => frameworks.cron(scope).remove(id)),
      // Takes no scope, unlike the calls around it, so `cron()` runs without an argument.
      annotate: async (id, meta) => frameworks.cron().annotate(id, meta),
      runNow: (id, scope) => audited('cron', 'run', id, async () => frameworks.cron(scope).runNow(id)),
      listRuns: async (id, limit, scope) => frameworks.cron(scope).listRuns(id, limit),
      takeNotices: () => missed.takeNotices(),
    },
    skills: {
      getDetail: async (id) => agent().skills.getDetail(id),
      install: (slug) => audited('skill', 'install', slug, async () => agent().skills.install(slug)),
    },
    experts: {
      install: (id) => audited('expert', 'install', id, async () => agent().experts.install(id)),
      load: async (...args) => agent().experts.load(...args),
      unload: async (conversationId) => agent().experts.unload(conversationId),
      getTeamSnapshot: async (conversationId) => agent().experts.getTeamSnapshot(conversationId),
      getTeamHistory: async (conversationId) => agent().experts.getTeamHistory(conversationId),
    },
    memory: {
      getSettings: async () => agent().memory.getSettings(),
      setSettings: async (enabled) => agent().memory.setSettings(enabled),
      getProfile: async () => agent().memory.getProfile(),
      resetProfile: () => audited('memory', 'reset-profile', undefined, async () => agent().memory.resetProfile()),
      modifyProfile: async (change) => agent().memory.modifyProfile(change),
    },
  };
}
