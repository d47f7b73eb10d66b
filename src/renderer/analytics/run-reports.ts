/*
 * Watches the run store and turns its changes into analytics reports. A change of `runs` goes to
 * `reportCompletedRuns`, which selects the runs whose execution time is to be reported and hands
 * the same runs to the reporter of scheduled-task changes. Alongside, a subscription to the
 * scheduled tasks refreshes the set of their conversation ids, which is part of the context for
 * that selection.
 */
import type { ZarnApi } from '#shared/bridge/contract';
import type { Conversation } from '#shared/chat/chat';
import { envOfConversation } from '#shared/chat/conversation-ids';
import { singleFlight } from '#shared/lib/async';
import type { RunStatus } from '../chat-model/run.ts';
import { type CronOpReport, createCronOpReporter } from './cron-op-reports.ts';
import { type ExeTimeReport, type Runs, selectExeTimeRuns } from './exe-time.ts';
import { ORVASH_PAGE, type Track } from './vocabulary.ts';

interface RunState {
  runs: Runs;
  conversations: Conversation[];
  takeUiSendRun(conversationId: string): boolean;
}

/** What is needed of the app store. The store reports events too, so it can't be imported here. */
export interface RunStore {
  subscribe(listener: (state: RunState, previous: RunState) => void): () => void;
}

/** Reports the outcome of every local turn, and the agent's changes to scheduled tasks, until the returned function is called. */
export function watchCompletedRuns(
  store: RunStore,
  cron: ZarnApi['cron'],
  track: Track,
  reportCronOp: (report: CronOpReport) => void,
): () => void {
  const reportCronOpsFromRuns = createCronOpReporter({ list: (scope) => cron.list(scope), reportCronOp });
  // Lives as long as the watcher, to carry run statuses from one selection to the next.
  const exeTimeSeenRuns = new Map<string, RunStatus>();
  let cronConversationIds = new Set<string>();

  const refreshCronConversations = singleFlight(async () => {
    // A failed listing gives undefined, which keeps the ids of the last good one; an empty list
    // would clear them.
    const tasks = await cron.list('my-pc').catch(() => undefined);
    // A task without a conversation adds nothing, because `flatMap` flattens the empty array away.
    if (tasks) cronConversationIds = new Set(tasks.flatMap(({ conversationId }) => conversationId ?? []));
  });

  function reportExeTime({ conversationId, errorInfo, ...fields }: ExeTimeReport): void {
    track('exeTime', ORVASH_PAGE.chat, { ...fields, dialogPageId: conversationId.trim(), error_info: errorInfo });
  }

  function reportCompletedRuns({ runs, conversations, takeUiSendRun }: RunState): void {
    // A run's conversation may not be in the list; then its id alone decides.
    const isInCloud = (id: string) =>
      envOfConversation(conversations.find((row) => row.id === id) ?? { id }) === '云端';
    const context = { isInCloud, cronConversationIds, takeUiSendRun, now: Date.now() };
    selectExeTimeRuns(runs, exeTimeSeenRuns, context).forEach(reportExeTime);
    reportCronOpsFromRuns(runs, (id) => (isInCloud(id) ? 'cloud-pc' : 'my-pc'));
  }

  void refreshCronConversations();
  const stopCron = cron.onChanged(() => void refreshCronConversations());
  const stopRuns = store.subscribe((state, previous) => {
    // Relies on the store replacing `runs` when a run changes: one changed in place would go
    // unnoticed. Other state changes cost just this comparison.
    if (state.runs !== previous.runs) reportCompletedRuns(state);
  });
  return () => {
    stopCron();
    stopRuns();
  };
}
