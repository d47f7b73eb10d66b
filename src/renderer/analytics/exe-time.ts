/*
 * Turns chat runs that have ended into reports with their duration, outcome, origin and error
 * text. The caller passes the same map of seen statuses each time, and a run is reported when its
 * status differs from the remembered one and is no longer active.
 */
import { INSUFFICIENT_BALANCE_CODE, MEMBERSHIP_REQUIRED_MESSAGE } from '#shared/account/billing';
import { extractErrorCode, friendlyModelError, resolveErrorInfo } from '#shared/chat/model-errors';
import { type ChatRun, isRunActive, type RunStatus } from '../chat-model/run.ts';

export type Runs = Record<string, ChatRun | undefined>;

export interface ExeTimeReport {
  conversationId: string;
  durationMs: number;
  taskStatus: 'success' | 'failed' | 'cancelled';
  /** "chat" was sent from this window, and "other" from elsewhere, such as the phone. */
  taskType: 'chat' | 'cron' | 'other';
  executeType: 'manual' | 'auto';
  interactionId: string;
  resultCode: string;
  errorInfo: string;
  text: string;
}

interface ExeTimeContext {
  isInCloud(conversationId: string): boolean;
  cronConversationIds: ReadonlySet<string>;
  takeUiSendRun(conversationId: string): boolean;
  now: number;
}

/** Returns a report for each local run that has ended since the last call. Updates `seen`. */
export function selectExeTimeRuns(runs: Runs, seen: Map<string, RunStatus>, context: ExeTimeContext): ExeTimeReport[] {
  const reports: ExeTimeReport[] = [];
  const present = new Set<string>();
  for (const run of Object.values(runs)) {
    if (!run) continue;
    // The run id arrives later than the run, so it can't be the key.
    const key = `${run.conversationId}:${run.startedAt}`;
    // A run that is first seen after its end has no remembered status, so it counts as changed and
    // is reported.
    const hasChanged = seen.get(key) !== run.status;
    present.add(key);
    seen.set(key, run.status);
    const hasEnded: boolean = !isRunActive(run);
    if (hasChanged && hasEnded && !context.isInCloud(run.conversationId)) reports.push(reportOf(run, context));
  }
  // Forgets runs that are gone, so the map stays as small as the current set of runs.
  for (const key of seen.keys()) if (!present.has(key)) seen.delete(key);
  return reports;
}

function reportOf(run: ChatRun, { cronConversationIds, takeUiSendRun, now }: ExeTimeContext): ExeTimeReport {
  const { conversationId, status } = run;
  // The order decides: a cron conversation whose run was sent from this window counts as "chat",
  // and therefore as "manual" too.
  const taskType = takeUiSendRun(conversationId) ? 'chat' : cronConversationIds.has(conversationId) ? 'cron' : 'other';
  // A run without an end time is measured up to now, and an end before the start gives 0 instead
  // of a negative duration. An ended status other than "completed" or "error" becomes "cancelled".
  return {
    conversationId,
    durationMs: Math.max(0, (run.endedAt ?? now) - run.startedAt),
    taskStatus: status === 'completed' ? 'success' : status === 'error' ? 'failed' : 'cancelled',
    taskType,
    executeType: taskType === 'cron' ? 'auto' : 'manual',
    interactionId: run.syncInteractionId?.trim() ?? '',
    resultCode: status === 'error' ? String(extractErrorCode(run.error ?? '') ?? '') : '',
    errorInfo: resolveErrorInfo(run),
    text: resolveExeTimeText(run),
  };
}

function resolveExeTimeText({ status, error = '', errorMessage = '' }: ChatRun): string {
  if (status !== 'error') return '';
  // For these billing errors the run's own errorMessage is preferred. If it is empty, the raw
  // error is translated like others; if there is no raw error, errorMessage is used as it stands.
  const needsPoints = error.includes(MEMBERSHIP_REQUIRED_MESSAGE) || error.includes(INSUFFICIENT_BALANCE_CODE);
  return error && !(needsPoints && errorMessage) ? friendlyModelError(error) : errorMessage;
}
