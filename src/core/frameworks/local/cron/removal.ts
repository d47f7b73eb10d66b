import type {
  CronJobMetaStore,
  CronRunEnrichmentStore,
  CronSessionBindingStore,
  CronSessionTranscriptStore,
} from '#core/cron';
import type { LocalSessions } from '../sessions/sessions.ts';

export interface CronRemovalDeps {
  meta: CronJobMetaStore;
  bindings: CronSessionBindingStore;
  transcripts: CronSessionTranscriptStore;
  enrichment: CronRunEnrichmentStore;
  sessions: Pick<LocalSessions, 'rows' | 'cronIdOf' | 'discard'>;
}

/** Returns the ids of the jobs linked to a conversation. Call it before deleting the conversation. */
export async function cronJobIdsForConversation(deps: CronRemovalDeps, conversationId: string): Promise<Set<string>> {
  const metas = await deps.meta.all();
  const linked = [...metas].filter(([, meta]) => meta.sidebarSessionId === conversationId).map(([id]) => id);
  const owner = await deps.sessions.cronIdOf(conversationId).catch(() => undefined);
  return new Set(owner ? [...linked, owner] : linked);
}

/** Unlinks the jobs, so their next run starts a new conversation, and deletes their other conversations. */
export async function forgetDeletedCronConversation(
  deps: CronRemovalDeps,
  conversationId: string,
  jobIds: ReadonlySet<string>,
): Promise<void> {
  const rows = jobIds.size > 0 ? await deps.sessions.rows().catch(() => []) : [];
  const others = rows.filter((row) => row.cron_id && jobIds.has(row.cron_id)).map((row) => row.session_id);
  await forgetSessions(deps, new Set([conversationId, ...others]));
  await deps.sessions.discard(others.filter((id) => id !== conversationId));
}

/** Unlinks the workspace and its conversations from all jobs. Returns the ids of those conversations. */
export async function detachWorkspaceForRemoval(deps: CronRemovalDeps, workspaceId: string): Promise<string[]> {
  const bound = [...(await deps.bindings.all())].filter(([, id]) => id === workspaceId).map(([sessionId]) => sessionId);
  const metas = [...(await deps.meta.all()).values()].filter((meta) => meta.workspaceId === workspaceId);
  const sessionIds = new Set([...bound, ...metas.flatMap(({ sidebarSessionId }) => sidebarSessionId ?? [])]);
  await forgetSessions(deps, sessionIds);
  await deps.meta.change((all) => {
    for (const [id, { workspaceId: own, ...meta }] of all) if (own === workspaceId) all.set(id, meta);
  });
  return [...sessionIds];
}

async function forgetSessions(deps: CronRemovalDeps, sessionIds: ReadonlySet<string>): Promise<void> {
  await deps.meta.change((metas) => {
    for (const [id, { sidebarSessionId, ...meta }] of metas) {
      if (sidebarSessionId && sessionIds.has(sidebarSessionId)) metas.set(id, meta);
    }
  });
  await deps.bindings.change((workspaces) => {
    for (const id of sessionIds) workspaces.delete(id);
  });
  for (const id of sessionIds) {
    await deps.transcripts.delete(id);
    await deps.enrichment.forgetSession(id);
  }
}
