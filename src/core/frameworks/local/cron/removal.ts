import { type Log, editRecords } from '#core/base';
import type {
  CronJobMetaStore,
  CronJobPatch,
  CronRunEnrichmentStore,
  CronSessionBindingStore,
  CronSessionTranscriptStore,
} from '#core/cron';
import { withTimeout } from '#shared/lib/async';
import type { LocalSessions } from '../sessions/sessions.ts';

const LOOKUP_TIMEOUT_MS = 3_000;
const FORGET_TIMEOUT_MS = 5_000;
/** Covers both the connection to the gateway and the update. */
const UPDATE_TIMEOUT_MS = 6_000;

export interface CronRemovalDeps {
  meta: CronJobMetaStore;
  bindings: CronSessionBindingStore;
  transcripts: CronSessionTranscriptStore;
  enrichment: CronRunEnrichmentStore;
  sessions: Pick<LocalSessions, 'rows' | 'cronIdOf' | 'discard' | 'finishDeletions'>;
  /** Never rejects. */
  patchJobs(jobIds: ReadonlySet<string>, patch: CronJobPatch): Promise<void>;
  log: Pick<Log, 'info'>;
}

export interface WorkspaceRemovalHandoff {
  workspaceId: string;
  sessionIds: string[];
  jobIds: string[];
}

/** Returns the ids of the jobs linked to a conversation. Call it before deleting the conversation. */
export async function cronJobIdsForConversation(deps: CronRemovalDeps, conversationId: string): Promise<Set<string>> {
  const metas = await deps.meta.read();
  const linked = [...metas].filter(([, meta]) => meta.sidebarSessionId === conversationId).map(([id]) => id);
  const ran = (await deps.transcripts.list(conversationId)).flatMap(({ taskId }) => taskId ?? []);
  const owner = await deps.sessions.cronIdOf(conversationId).catch(() => undefined);
  return new Set([...linked, ...ran, ...(owner ? [owner] : [])]);
}

/** Unlinks the jobs, so their next run starts a new conversation, and deletes their other conversations. */
export async function forgetDeletedCronConversations(
  deps: CronRemovalDeps,
  conversationIds: readonly string[],
  jobIds: ReadonlySet<string>,
): Promise<void> {
  forgetSessions(deps, new Set(conversationIds));
  if (jobIds.size === 0) return;
  deps.meta.note(
    editRecords((metas) => {
      for (const [id, { sidebarSessionId, ...meta }] of metas)
        if (sidebarSessionId && jobIds.has(id)) metas.set(id, meta);
    }),
  );
  // Not awaited: the deletion must succeed even if the gateway is down.
  void deps.patchJobs(jobIds, { last_session_id: '', delivery_session_id: '' });
  const rows = await deps.sessions.rows().catch(() => []);
  const others = rows
    .filter(({ session_id, cron_id = '' }) => jobIds.has(cron_id.trim()) && !conversationIds.includes(session_id))
    .map((row) => row.session_id);
  deps.sessions.discard(others);
  forgetSessions(deps, new Set(others));
  void deps.sessions.finishDeletions();
}

/** Hides the workspace's conversations and unlinks its jobs, without contacting the agent or the gateway. */
export async function detachWorkspaceForRemoval(deps: CronRemovalDeps, id: string): Promise<WorkspaceRemovalHandoff> {
  const workspaceId = id.trim();
  if (!workspaceId) return { workspaceId, sessionIds: [], jobIds: [] };
  const bound = [...(await deps.bindings.read())].filter(([, each]) => each === workspaceId);
  const sessionIds = new Set(bound.map(([sessionId]) => sessionId));
  const jobIds = new Set<string>();
  for (const [jobId, { workspaceId: own, sidebarSessionId }] of await deps.meta.read()) {
    if (own === workspaceId && sidebarSessionId) sessionIds.add(sidebarSessionId);
    if (own === workspaceId || sessionIds.has(sidebarSessionId ?? '')) jobIds.add(jobId);
  }
  deps.sessions.discard([...sessionIds]);
  deps.bindings.note(
    editRecords((workspaces) => {
      for (const [sessionId] of bound) workspaces.delete(sessionId);
    }),
  );
  deps.meta.note(
    editRecords((metas) => {
      for (const [jobId, { workspaceId: _, ...meta }] of metas) if (jobIds.has(jobId)) metas.set(jobId, meta);
    }),
  );
  deps.log.info(`[workspace-remove] detached workspace=${workspaceId} sessions=${sessionIds.size} jobs=${jobIds.size}`);
  return { workspaceId, sessionIds: [...sessionIds], jobIds: [...jobIds] };
}

/** Deletes the detached conversations and all others of their jobs. Nothing waits long for the agent or the cloud. */
export async function cleanupWorkspaceRemoval(deps: CronRemovalDeps, handoff: WorkspaceRemovalHandoff): Promise<void> {
  const { workspaceId, sessionIds } = handoff;
  const startedAt = Date.now();
  const within = <T>(ms: number, work: Promise<T>) => withTimeout(work, ms, () => undefined).catch(() => undefined);
  const jobIds = new Set(handoff.jobIds);
  for (const sessionId of sessionIds) {
    const found = await within(LOOKUP_TIMEOUT_MS, cronJobIdsForConversation(deps, sessionId));
    for (const jobId of found ?? []) jobIds.add(jobId);
  }
  void deps.sessions.finishDeletions();
  if (sessionIds.length > 0) await within(FORGET_TIMEOUT_MS, forgetDeletedCronConversations(deps, sessionIds, jobIds));
  if (jobIds.size > 0) await within(UPDATE_TIMEOUT_MS, deps.patchJobs(jobIds, { workspace_id: '', project_dir: '' }));
  const counts = `sessions=${sessionIds.length} jobs=${jobIds.size} elapsedMs=${Date.now() - startedAt}`;
  deps.log.info(`[workspace-remove] cleanup done workspace=${workspaceId} ${counts}`);
}

/** Drops what the desktop has recorded about deleted conversations. */
export function forgetSessions(deps: CronRemovalDeps, sessionIds: ReadonlySet<string>): void {
  deps.meta.note(
    editRecords((metas) => {
      for (const [id, { sidebarSessionId, ...meta }] of metas) {
        if (sidebarSessionId && sessionIds.has(sidebarSessionId)) metas.set(id, meta);
      }
    }),
  );
  deps.bindings.note(
    editRecords((workspaces) => {
      for (const id of sessionIds) workspaces.delete(id);
    }),
  );
  deps.transcripts.delete(sessionIds);
  deps.enrichment.forgetSessions(sessionIds);
}
