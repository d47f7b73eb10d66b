import {
  type CronJobMetaStore,
  type CronJobRpc,
  type CronSessionTranscriptStore,
  buildCronFollowupContext,
  cronFollowupTaskBrief,
} from '#core/cron';
import { withTimeout } from '#shared/lib/async';

/** The desktop's own records suffice, so a question doesn't wait long for the gateway. */
const GATEWAY_TIMEOUT_MS = 1500;
/** More than the context shows, because some have no result. */
const RUNS_READ = 100;

interface FollowupDeps {
  rpc(): Promise<CronJobRpc>;
  meta: CronJobMetaStore;
  transcripts: CronSessionTranscriptStore;
}

/** Returns an empty string unless the conversation shows the runs of a task. */
export async function buildCronFollowupContextForSession(deps: FollowupDeps, conversationId: string): Promise<string> {
  const [jobId, meta] =
    [...(await deps.meta.open())].find(([, each]) => each.sidebarSessionId === conversationId) ?? [];
  if (!jobId) return '';
  const ask = <T>(request: (rpc: CronJobRpc) => Promise<T> | undefined) =>
    withTimeout(deps.rpc().then(request), GATEWAY_TIMEOUT_MS, () => undefined).catch(() => undefined);
  const [row, runs = [], transcripts] = await Promise.all([
    ask((rpc) => rpc.get(jobId)),
    ask((rpc) => rpc.listRuns?.({ taskId: jobId, limit: RUNS_READ })),
    deps.transcripts.list(conversationId),
  ]);
  if (!row && !meta?.taskPrompt && !meta?.taskName) return '';
  return buildCronFollowupContext(cronFollowupTaskBrief(row, meta), transcripts, runs);
}
