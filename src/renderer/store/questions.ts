import type { EventOf, TerminalEvent } from '#shared/chat/events';
import type { ApprovalRequest, AskUserAnswer } from '#shared/chat/questions';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import type { AnswerProgress } from '../chat-model/answer-draft.ts';
import { EMPTY_DRAFT, joinDrafts } from '../chat-model/composer-draft.ts';
import { answersSummonExperts } from '../chat-model/expert-questions.ts';
import { completeAskUserTools, ensureAskUserToolRunning, fallbackRun } from '../chat-model/run-events.ts';
import { type ChatRun, hasPendingHitlConfirmation, isRunActive, pendingApprovals } from '../chat-model/run.ts';
import { composerDraftKey } from './composer-drafts.ts';
import type { StoreContext } from './context.ts';
import { without } from './records.ts';

const HITL_REFRESH_ERROR_LOG_MS = 60_000;

type QuestionEvent = EventOf<'approval' | 'ask-user'>;

/** The user's choice to pick experts themselves. They are taken there once it is both `accepted` and `ready`. */
interface ExpertSummonNavigation {
  conversationId: string;
  confirmationId: string;
  runId?: string;
  /** The core has taken the answer. */
  accepted: boolean;
  /** The turn has completed. */
  ready: boolean;
}

/** Progress through a batch of approvals in one conversation. */
export interface ApprovalProgress {
  completed: number;
  total: number;
}

export interface QuestionsSlice {
  /** Maps the id of each approval being submitted to its conversation id. */
  resolvingApprovals: Record<string, string>;
  approvalQueueProgress: Record<string, ApprovalProgress>;
  /** The answers that the user has begun, by the question's id. */
  answersInProgress: Record<string, AnswerProgress>;
  keepAnswer(questionId: string, progress: AnswerProgress): void;
  expertSummonNavigation?: ExpertSummonNavigation;
  clearExpertSummonNavigation(): void;
  refreshApprovals(): Promise<void>;
  refreshAskUser(): Promise<void>;
  /** Syncs the cards with the agent's pending approvals and questions. */
  refreshQuestions(): Promise<void>;
  resolveApproval(approvalId: string, optionLabel: string): Promise<void>;
  resolveAskUser(promptId: string, answers: AskUserAnswer[]): Promise<void>;
}

export function createQuestionsSlice(context: StoreContext): QuestionsSlice {
  const { zarn, get, set, user, runs, saveUnsentTexts, showToast, warn } = context;

  const generations = { approval: 0, 'ask-user': 0 };
  const loggedFailures = new Map<string, { message: string; at: number }>();

  /** Makes the cards of one kind match the core's list. The latest request wins. */
  async function relist(type: QuestionEvent['type'], list: () => Promise<QuestionEvent[]>): Promise<void> {
    const { signal } = user;
    const generation = ++generations[type];
    const listed = await list().catch((error: unknown) => logHitlRefreshFailure(type, error));
    if (!listed || signal.aborted || generation !== generations[type]) return;
    const open = new Set(listed.map((event) => questionOf(event).id));
    const shown = new Set<string>();
    for (const run of Object.values(get().runs)) {
      for (const { id, origin } of cardsOf(run, type)) {
        shown.add(id);
        // A card of the phone ends only with its own event.
        if (!open.has(id) && origin !== 'mobile-mirror') endQuestion(context, run.conversationId, id);
      }
    }
    for (const event of listed) {
      // A run shows one question at a time. The next one follows when it is answered.
      const isBehindAnother = event.type === 'ask-user' && get().runs[event.conversationId]?.askUser;
      if (!shown.has(questionOf(event).id) && !isBehindAnother) attachQuestion(context, event);
    }
    if (type === 'ask-user') dropAnswers((id) => !open.has(id) && !shown.has(id));
  }

  function dropAnswers(isOver: (questionId: string) => boolean): void {
    const { answersInProgress } = get();
    const ended = Object.keys(answersInProgress).filter(isOver);
    if (ended.length === 0) return;
    set({ answersInProgress: ended.reduce(without, answersInProgress) });
    for (const { isLeft, conversationId, text } of ended.map((id) => answersInProgress[id]!)) {
      // The application ended before the answer was sent, and the question with it.
      if (isLeft && text) addToDraft(conversationId, text);
    }
    saveUnsentTexts();
  }

  function addToDraft(conversationId: string, text: string): void {
    const answers = { ...EMPTY_DRAFT, text };
    get().updateComposerDraft(composerDraftKey(conversationId), (draft) => joinDrafts(answers, draft));
  }

  function logHitlRefreshFailure(type: QuestionEvent['type'], error: unknown): void {
    const message = errorMessage(error) || 'unknown error';
    const last = loggedFailures.get(type);
    if (last?.message === message && Date.now() - last.at < HITL_REFRESH_ERROR_LOG_MS) return;
    loggedFailures.set(type, { message, at: Date.now() });
    warn(`${type === 'approval' ? '审批列表' : '提问列表'}刷新失败，保留当前卡片：${message}`);
  }

  const refreshApprovals = () =>
    relist('approval', async () =>
      (await zarn.approvals.list()).map((approval) => ({
        type: 'approval',
        conversationId: approval.conversationId,
        approval,
      })),
    );
  const refreshAskUser = () =>
    relist('ask-user', async () =>
      (await zarn.askUser.list()).map((prompt) => ({
        type: 'ask-user',
        conversationId: prompt.conversationId,
        prompt,
      })),
    );

  /** The card stays visible but disabled until the core accepts the answer. */
  async function resolveApproval(approvalId: string, optionLabel: string): Promise<void> {
    const { signal } = user;
    const run = Object.values(get().runs).find((each) => pendingApprovals(each).some(({ id }) => id === approvalId));
    if (!run || Object.values(get().resolvingApprovals).includes(run.conversationId)) return;
    const { conversationId } = run;
    set(({ resolvingApprovals }) => ({ resolvingApprovals: { ...resolvingApprovals, [approvalId]: conversationId } }));
    try {
      await zarn.approvals.resolve(approvalId, optionLabel);
      if (!signal.aborted) endQuestion(context, conversationId, approvalId);
    } catch (error) {
      if (!signal.aborted) reopen(conversationId, error, '提交授权失败');
    }
    if (signal.aborted) return;
    set(({ resolvingApprovals }) => ({ resolvingApprovals: without(resolvingApprovals, approvalId) }));
    await refreshApprovals();
  }

  async function resolveAskUser(promptId: string, answers: AskUserAnswer[]): Promise<void> {
    const { signal } = user;
    const run = Object.values(get().runs).find((each) => each.askUser?.id === promptId);
    if (!run?.askUser || run.askUser.status === 'submitting') return;
    const { conversationId, runId, askUser } = run;
    const noPlan = askUser.questions.find((question) => question.expertNoPlan);
    const confirmationId = noPlan?.expertNoPlan?.confirmationId;
    const isSummoning = noPlan && confirmationId && answersSummonExperts(noPlan, answers);
    if (isSummoning)
      set({ expertSummonNavigation: { conversationId, confirmationId, runId, accepted: false, ready: false } });
    runs.change(conversationId, {
      ...run,
      askUser: { ...askUser, status: 'submitting' },
      tools: completeAskUserTools(run.tools, promptId),
      // A placeholder run has no tool call that would tell which plan it resumes.
      ...(run.userMessageId === `ask-user-${promptId}` && {
        resumingExpertPlanId: askUser.questions.find(({ expertPlan }) => expertPlan?.members.length === 1)?.expertPlan
          ?.planId,
        resumingExpertNoPlanId: confirmationId,
      }),
    });
    try {
      await zarn.askUser.resolve(promptId, answers);
      if (signal.aborted) return;
      endQuestion(context, conversationId, promptId);
      const summon = get().expertSummonNavigation;
      if (isSummoning && summon) set({ expertSummonNavigation: { ...summon, accepted: true } });
      // Sub-agents that work side by side may each have asked something.
      await refreshAskUser();
    } catch (error) {
      if (signal.aborted) return;
      if (isSummoning) set({ expertSummonNavigation: undefined });
      reopen(conversationId, error, '提交选择失败');
      if (!noPlan || errorCode(error) === 'ASK_USER_STALE') await refreshAskUser();
    }
  }

  function reopen(conversationId: string, error: unknown, fallback: string): void {
    showToast(friendlyIpcErrorMessage(error, fallback));
    const run = get().runs[conversationId];
    if (!run || !hasPendingHitlConfirmation(run)) return;
    const askUser = run.askUser && { ...run.askUser, status: 'pending' as const };
    const hasCall = askUser && run.tools.some(({ id }) => id === askUser.id);
    runs.change(conversationId, {
      ...run,
      askUser,
      tools: hasCall ? ensureAskUserToolRunning(run.tools, askUser.id, run.startedAt) : run.tools,
      resumingExpertPlanId: undefined,
      resumingExpertNoPlanId: undefined,
    });
  }

  return {
    resolvingApprovals: {},
    approvalQueueProgress: {},
    answersInProgress: {},
    keepAnswer(questionId, progress) {
      set(({ answersInProgress }) => ({ answersInProgress: { ...answersInProgress, [questionId]: progress } }));
      saveUnsentTexts();
    },
    clearExpertSummonNavigation: () => set({ expertSummonNavigation: undefined }),
    refreshApprovals,
    refreshAskUser,
    refreshQuestions: async () => void (await Promise.all([refreshApprovals(), refreshAskUser()])),
    resolveApproval,
    resolveAskUser,
  };
}

/**
 * A summon goes ahead when its turn completes. It is dropped if the turn fails or is stopped, or if the user has left
 * the conversation, because they would be taken away from it when they return.
 */
export function noteSummonResult({ get, set }: StoreContext, { type, conversationId, runId }: TerminalEvent): void {
  const { expertSummonNavigation: summon, activeConversationId } = get();
  if (summon?.conversationId !== conversationId || (runId && summon.runId && runId !== summon.runId)) return;
  const isDue = type === 'done' && activeConversationId === conversationId;
  set({ expertSummonNavigation: isDue ? { ...summon, ready: true } : undefined });
}

function cardsOf(run: ChatRun, type: QuestionEvent['type']): Pick<ApprovalRequest, 'id' | 'origin'>[] {
  if (type === 'approval') return pendingApprovals(run);
  return run.askUser ? [run.askUser] : [];
}

function questionOf(event: QuestionEvent) {
  return event.type === 'approval' ? event.approval : event.prompt;
}

/** False for a question of a turn that the user has stopped or replaced. */
function canAttachHitlToRun({ status, userStopped, endedAt = 0 }: ChatRun, createdAtMs: number): boolean {
  return status !== 'submitting' && status !== 'stopping' && !(userStopped && createdAtMs <= endedAt);
}

/** Attaches an approval or question to the run that is waiting for it. */
export function attachQuestion(context: StoreContext, event: QuestionEvent): void {
  const { conversationId } = event;
  const known = context.get().runs[conversationId];
  if (known && !canAttachHitlToRun(known, questionOf(event).createdAtMs)) return;
  const open = known?.askUser;
  // The user may be typing an answer to the open question, so the new one waits. A card of the phone may have been missed.
  if (event.type === 'ask-user' && open && open.id !== event.prompt.id && open.origin !== 'mobile-mirror') {
    return void context.get().refreshAskUser();
  }
  const run: ChatRun = {
    ...(known ?? runForQuestion(event)),
    status: isRunActive(known) ? known.status : 'running',
    endedAt: undefined,
    settledRunId: undefined,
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
  runs.change(conversationId, { ...run, approvals });
}

const NO_PROGRESS: ApprovalProgress = { completed: 0, total: 0 };

/** After a reload a question may be pending without a known run, so create a placeholder. */
function runForQuestion(event: QuestionEvent): ChatRun {
  const { id, createdAtMs } = questionOf(event);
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
  runs.change(conversationId, { ...run, approvals });
}
