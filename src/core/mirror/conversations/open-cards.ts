import {
  type ConversationReportSink,
  createAskUserId,
  type RemoteAnswer,
  type ReportAskUserAnswer,
  type TopicQueries,
} from '#core/reports';
import { ALLOW_ONCE } from '#shared/chat/card-questions';
import type { EventOf } from '#shared/chat/events';
import type { ApprovalRequest, AskUserAnswer, AskUserPrompt } from '#shared/chat/questions';
import { errorMessage } from '#shared/lib/errors';
import {
  interruptIdFromQuestionId,
  originTaskIdFromMobileHitlTaskId as originOf,
  questionIdsMatchInterrupt,
} from '#shared/mirror/ids';
import { buildMobileInvokeRspAnswers } from '../frames/card-records.ts';
import type { CardSignal, SignalOf } from '../frames/signals.ts';
import { type MirrorContext, waitUnlessAborted } from './context.ts';

const MAX_CARDS = 200;
/** The cloud refuses an answer until it has the card. */
const ALLOW_DELAYS_MS = [200, 500, 1000, 3000];
const SEND_FAILED = '未能提交，请重试，或在手机上作答。';
const ACCESS_OFF = '这个任务来自手机。请先在设置中允许手机连接，或停止任务。';

interface OpenCard extends Omit<CardSignal, 'kind'> {
  /** What the window was given. */
  event: EventOf<'approval' | 'ask-user'>;
  /** The sync id of the card's turn, if the phone has named it. */
  syncId?: string;
}

export interface OpenCardsDeps extends MirrorContext {
  reports: Pick<ConversationReportSink, 'latestInteractionId'> & Pick<TopicQueries, 'reportMobileInvokeRsp'>;
  allowsMobileConnect(): boolean;
  noteApprovalAnswer(approval: ApprovalRequest, label: string, sent?: Promise<unknown>): void;
}

/**
 * The approvals and questions of phone turns, which stay open on both devices until one of them answers. The cloud calls
 * a card "HITL", and another device's answer to it "remote rsp".
 */
export class OpenCards {
  readonly #deps: OpenCardsDeps;
  readonly #cards = new Map<string, OpenCard>();

  constructor(deps: OpenCardsDeps) {
    this.#deps = deps;
  }

  approvals(): ApprovalRequest[] {
    return [...this.#cards.values()].flatMap(({ event }) => (event.type === 'approval' ? event.approval : []));
  }

  prompts(): AskUserPrompt[] {
    return [...this.#cards.values()].flatMap(({ event }) => (event.type === 'ask-user' ? event.prompt : []));
  }

  /** A new card supersedes the others of its turn and topic. */
  rememberMobileHitl(signal: CardSignal, event: OpenCard['event'], syncId?: string): void {
    const { interruptId, taskId, convId } = signal;
    for (const card of this.#cards.values()) {
      if (card.interruptId !== interruptId && (card.taskId === taskId || card.convId === convId)) this.#close(card);
    }
    this.#cards.set(interruptId, { ...signal, event, syncId });
    if (this.#cards.size > MAX_CARDS) this.#close(this.#cards.values().next().value!);
  }

  closeCardsOfTurn(taskId: string): void {
    for (const card of this.#cards.values()) if (originOf(card.taskId) === taskId) this.#close(card);
  }

  /** The phone has answered. */
  applyMobileHitlResolved(conversationId: string, { questionIds, taskId, choice }: SignalOf<'hitl-resolved'>): void {
    const { log, emit } = this.#deps;
    const card = this.#match(conversationId, questionIds, taskId);
    this.#noteChoice(card, choice);
    const [firstId = ''] = questionIds;
    const interruptId = card?.interruptId ?? (interruptIdFromQuestionId(firstId) || firstId);
    const kind = card?.event.type ?? 'ask-user';
    const ids = `conv=${conversationId} task=${taskId} kind=${kind} interrupt=${interruptId || '(empty)'}`;
    log.info(`[mobileHitl] hitl-resolved ${card ? `match=${interruptId}` : 'fallback'} ${ids}`);
    if (card) this.#close(card);
    else emit({ type: 'hitl-resolved', conversationId, runId: originOf(taskId), interruptId, kind });
  }

  /** Another device has answered, as a synced turn shows. */
  applyMobileHitlRemoteRsp(conversationId: string, answer: RemoteAnswer, localDeviceId: string): boolean {
    if (localDeviceId && answer.responderDeviceId === localDeviceId) return false;
    const questionIds = answer.answers.map(({ question_id }) => question_id);
    const card = this.#match(conversationId, questionIds);
    this.#noteChoice(card, answer.answers[0]?.selected_options[0]);
    if (card) this.#close(card);
    return card !== undefined;
  }

  /** Returns false if the id is not an open question. Rejects, and keeps the card, if the answer can't be sent. */
  async resolveMobileAskUser(id: string, answers: AskUserAnswer[]): Promise<boolean> {
    const card = this.#cards.get(id.trim());
    if (card?.event.type !== 'ask-user') return false;
    await this.#answer(card, buildMobileInvokeRspAnswers(card.questions, answers));
    return true;
  }

  /** Like `resolveMobileAskUser`, for an approval. */
  async resolveMobileApproval(id: string, optionLabel: string): Promise<boolean> {
    const card = this.#cards.get(id.trim());
    if (card?.event.type !== 'approval') return false;
    const selected_options = [optionLabel.trim()].filter(Boolean);
    const sent = this.#answer(card, [{ question_id: card.questions[0]!.question_id, selected_options }]);
    this.#noteChoice(card, optionLabel, sent);
    await sent;
    return true;
  }

  /** Allows an approval in the user's place, if that is still permitted. Calls `show` if the card stays open. */
  async allow(id: string, isAllowed: () => boolean, show: () => void): Promise<void> {
    for (const delayMs of ALLOW_DELAYS_MS) {
      if (!(await waitUnlessAborted(delayMs, this.#deps.signal)) || !this.#cards.has(id)) return;
      if (!isAllowed()) break;
      if (await this.resolveMobileApproval(id, ALLOW_ONCE).catch(() => false)) return;
    }
    if (this.#cards.has(id)) show();
  }

  cancelMobileHitlOnAbort(conversationId: string): void {
    for (const card of this.#ofConversation(conversationId.trim())) {
      // The turn is stopped either way.
      this.#sendAnswer(card, [], true).catch(() => undefined);
      this.#close(card);
    }
  }

  async #answer(card: OpenCard, answers: ReportAskUserAnswer[]): Promise<void> {
    // The answer reaches the agent through the relay, which would refuse it.
    if (!this.#deps.allowsMobileConnect()) throw new Error(ACCESS_OFF);
    await this.#sendAnswer(card, answers, false);
    if (this.#cards.get(card.interruptId) === card) this.#cards.delete(card.interruptId);
  }

  #noteChoice(card: OpenCard | undefined, label: string | undefined, sent?: Promise<unknown>): void {
    if (card?.event.type === 'approval' && label) this.#deps.noteApprovalAnswer(card.event.approval, label, sent);
  }

  #ofConversation(id: string): OpenCard[] {
    return [...this.#cards.values()].filter(({ event, convId }) => event.conversationId === id || convId === id);
  }

  #match(conversationId: string, questionIds: string[], taskId?: string): OpenCard | undefined {
    const isOfTask = (card: OpenCard) => taskId !== undefined && originOf(card.taskId) === originOf(taskId);
    const isNamed = ({ interruptId, questions }: OpenCard) => {
      const ownIds = questions.map(({ question_id }) => question_id);
      return questionIdsMatchInterrupt(questionIds, interruptId, ownIds);
    };
    return (
      this.#ofConversation(conversationId).find((card) => isOfTask(card) || isNamed(card)) ??
      [...this.#cards.values()].find(isOfTask)
    );
  }

  #close({ interruptId, taskId, event: { conversationId, type } }: OpenCard): void {
    this.#cards.delete(interruptId);
    this.#deps.emit({ type: 'hitl-resolved', conversationId, runId: originOf(taskId), interruptId, kind: type });
  }

  async #sendAnswer(card: OpenCard, answers: ReportAskUserAnswer[], userCancel: boolean) {
    const { log, reports } = this.#deps;
    const { convId, taskId, interruptId, event, askUserId = createAskUserId() } = card;
    const syncInteractionId = card.syncId ?? reports.latestInteractionId(event.conversationId);
    const turn = `session=${convId} task=${taskId}`;
    log.info(
      `[mobileHitl] InvokeRsp conversationId=${event.conversationId} ${turn} interrupt=${interruptId} ` +
        `kind=${event.type} answers=${answers.length} ask_user_id=${askUserId} user_cancel=${userCancel} ` +
        `sync_interaction_id=${syncInteractionId || '(空)'}`,
    );
    try {
      await reports.reportMobileInvokeRsp({ convId, userCancel, askUserId, answers, syncInteractionId });
    } catch (error) {
      log.warn(`[mobileHitl] InvokeRsp 上报失败 ${turn}: ${errorMessage(error)}`);
      throw new Error(SEND_FAILED, { cause: error });
    }
  }
}
