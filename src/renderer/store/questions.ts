import type { EventOf } from '#shared/chat/events';
import type { ApprovalRequest, AskUserAnswer } from '#shared/chat/questions';
import { errorMessage } from '#shared/lib/errors';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { fallbackRun } from '../chat-model/run-events.ts';
import { type ChatRun, pendingApprovals } from '../chat-model/run.ts';
import type { StoreContext } from './context.ts';
import { without } from './records.ts';

/** Progress through a batch of approvals in one conversation. */
export interface ApprovalProgress {
  completed: number;
  total: number;
}

export interface QuestionsSlice {
  /** Maps the id of each approval being submitted to its conversation id. */
  resolvingApprovals: Record<string, string>;
  approvalQueueProgress: Record<string, ApprovalProgress>;
  /** Syncs the cards with the agent's pending approvals and questions. */
  refreshQuestions(): Promise<void>;
  resolveApproval(approvalId: string, optionLabel: string): Promise<void>;
  resolveAskUser(promptId: string, answers: AskUserAnswer[]): Promise<void>;
}

export function hasPendingHitlConfirmation(run: ChatRun | undefined): boolean {
  return questionsOf(run).length > 0;
}

function questionsOf(run: ChatRun | undefined): { id: string }[] {
  return [...pendingApprovals(run), ...(run?.askUser ? [run.askUser] : [])];
}

export function createQuestionsSlice(context: StoreContext): QuestionsSlice {
  const { zarn, get, set, user, runs, showToast, warn } = context;

  async function refreshQuestions(): Promise<void> {
    const { signal } = user;
    try {
      const [approvals, prompts] = await Promise.all([zarn.approvals.list(), zarn.askUser.list()]);
      if (signal.aborted) return;
      const open = new Set([...approvals, ...prompts].map(({ id }) => id));
      const shown = new Set<string>();
      for (const run of Object.values(get().runs)) {
        for (const { id } of questionsOf(run)) {
          shown.add(id);
          if (!open.has(id)) endQuestion(context, run.conversationId, id);
        }
      }
      for (const approval of approvals) {
        if (shown.has(approval.id)) continue;
        attachQuestion(context, { type: 'approval', conversationId: approval.conversationId, approval });
      }
      for (const prompt of prompts) {
        if (shown.has(prompt.id)) continue;
        attachQuestion(context, { type: 'ask-user', conversationId: prompt.conversationId, prompt });
      }
    } catch (error) {
      warn(`审批和提问列表刷新失败，保留当前卡片：${errorMessage(error)}`);
    }
  }

  /** The card stays visible but disabled until the core accepts the answer. */
  async function resolveApproval(approvalId: string, optionLabel: string): Promise<void> {
    const { signal } = user;
    const run = Object.values(get().runs).find((each) => pendingApprovals(each).some(({ id }) => id === approvalId));
    if (!run || Object.values(get().resolvingApprovals).includes(run.conversationId)) return;
    const { conversationId } = run;
    set(({ resolvingApprovals }) => ({ resolvingApprovals: { ...resolvingApprovals, [approvalId]: conversationId } }));
    const isLast = pendingApprovals(run).length === 1;
    if (isLast) runs.change(conversationId, { ...run, hitlResuming: true });
    try {
      await zarn.approvals.resolve(approvalId, optionLabel);
      if (!signal.aborted) endQuestion(context, conversationId, approvalId);
    } catch (error) {
      if (!signal.aborted) reopen(conversationId, error, '提交授权失败');
    }
    if (signal.aborted) return;
    set(({ resolvingApprovals }) => ({ resolvingApprovals: without(resolvingApprovals, approvalId) }));
  }

  async function resolveAskUser(promptId: string, answers: AskUserAnswer[]): Promise<void> {
    const { signal } = user;
    const run = Object.values(get().runs).find((each) => each.askUser?.id === promptId);
    if (!run?.askUser || run.askUser.status === 'submitting') return;
    const { conversationId, askUser } = run;
    runs.change(conversationId, { ...run, askUser: { ...askUser, status: 'submitting' }, hitlResuming: true });
    try {
      await zarn.askUser.resolve(promptId, answers);
      if (!signal.aborted) endQuestion(context, conversationId, promptId);
    } catch (error) {
      if (!signal.aborted) reopen(conversationId, error, '提交选择失败');
    }
  }

  function reopen(conversationId: string, error: unknown, fallback: string): void {
    showToast(friendlyIpcErrorMessage(error, fallback));
    const run = get().runs[conversationId];
    if (!run || !hasPendingHitlConfirmation(run)) return;
    const askUser = run.askUser && { ...run.askUser, status: 'pending' as const };
    runs.change(conversationId, { ...run, askUser, hitlResuming: undefined });
  }

  return { resolvingApprovals: {}, approvalQueueProgress: {}, refreshQuestions, resolveApproval, resolveAskUser };
}

/** Attaches an approval or question to the run that is waiting for it. */
export function attachQuestion(context: StoreContext, event: EventOf<'approval' | 'ask-user'>): void {
  const { conversationId } = event;
  const known = context.get().runs[conversationId];
  // The question belongs to a turn that the user has stopped or replaced.
  if (known?.status === 'submitting' || known?.status === 'stopping') return;
  const run: ChatRun = {
    ...(known ?? runForQuestion(event)),
    status: 'running',
    endedAt: undefined,
    hitlResuming: undefined,
    lastEventAt: Date.now(),
  };
  if (event.type === 'approval') addApproval(context, run, event.approval);
  else context.runs.change(conversationId, { ...run, askUser: event.prompt });
}

/** An approval may be sent again with more details, which replaces the earlier one. */
function addApproval({ get, set, runs }: StoreContext, run: ChatRun, approval: ApprovalRequest): void {
  const { conversationId } = run;
  const before = pendingApprovals(run);
  const index = before.findIndex(({ id }) => id === approval.id);
  const approvals = index < 0 ? [...before, approval] : before.with(index, approval);
  const { completed, total } = (before.length > 0 && get().approvalQueueProgress[conversationId]) || NO_PROGRESS;
  const progress = { completed, total: Math.max(total, completed + approvals.length) };
  set(({ approvalQueueProgress }) => ({
    approvalQueueProgress: { ...approvalQueueProgress, [conversationId]: progress },
  }));
  runs.change(conversationId, withApprovals(run, approvals));
}

const NO_PROGRESS: ApprovalProgress = { completed: 0, total: 0 };

/** After a reload a question may be pending without a known run, so create a placeholder. */
function runForQuestion(event: EventOf<'approval' | 'ask-user'>): ChatRun {
  const { id, createdAtMs } = event.type === 'approval' ? event.approval : event.prompt;
  const run = fallbackRun(event, createdAtMs);
  return event.runId ? run : { ...run, userMessageId: `${event.type}-${id}` };
}

/** Removes an approval or question that was answered or cancelled. */
export function endQuestion(context: StoreContext, conversationId: string, questionId: string): void {
  const { get, set, runs } = context;
  const run = get().runs[conversationId];
  if (run?.askUser?.id === questionId) return runs.change(conversationId, { ...run, askUser: undefined });
  const approvals = pendingApprovals(run).filter(({ id }) => id !== questionId);
  if (!run || approvals.length === pendingApprovals(run).length) return;
  const { completed, total } = get().approvalQueueProgress[conversationId] ?? NO_PROGRESS;
  set(({ approvalQueueProgress }) => ({
    approvalQueueProgress:
      approvals.length > 0
        ? { ...approvalQueueProgress, [conversationId]: { completed: completed + 1, total } }
        : without(approvalQueueProgress, conversationId),
  }));
  runs.change(conversationId, withApprovals(run, approvals));
}

function withApprovals(run: ChatRun, approvals: ApprovalRequest[]): ChatRun {
  return { ...run, approvals, approval: approvals[0] };
}
