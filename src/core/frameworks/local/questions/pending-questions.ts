import { randomUUID } from 'node:crypto';
import type { ApprovalRequest, AskUserAnswer, AskUserPrompt } from '#shared/chat/questions';
import { ZarnError } from '#shared/lib/errors';
import { type Fields, textOf } from '#shared/lib/fields';
import type { ApprovalsFacet, AskUserFacet } from '../../contract.ts';
import type { E2aResponseFrame } from '../link/frames.ts';
import type { Turn, TurnContent } from '../turns/turn.ts';
import {
  approvalPresentation,
  approvalToolCallId,
  NO_PLAN_PREFIX,
  parseAskUserQuestions,
  isRefusal,
  type ToolCallPurpose,
} from './question-data.ts';

const APPROVAL_LIFETIME_MS = 24 * 60 * 60 * 1000;
const APPROVAL_SOURCES = ['permission_interrupt', 'evolution_interrupt'];
const PROMPT_SOURCES = ['ask_user_interrupt', 'confirm_interrupt'];

export interface PendingQuestionsDeps {
  emit(turn: Turn, content: TurnContent, seq?: number): void;
  /** Sends an answer to the agent and resumes the turn. */
  resume(turn: Turn, interruptId: string, answer: Fields): Promise<void>;
}

interface Pending {
  turn: Turn;
  source: string;
  /** The stream that carried the question and the one that was live then. Their ends only pause the turn. */
  streams: (string | undefined)[];
  /** True while the answer is being sent. */
  isAnswered: boolean;
}

interface PendingApproval extends Pending {
  request: ApprovalRequest;
}

interface PendingPrompt extends Pending {
  prompt: AskUserPrompt;
}

/** Approvals and prompts that are waiting for the user, keyed by interrupt id. */
export class PendingQuestions {
  readonly #deps: PendingQuestionsDeps;
  readonly #approvals = new Map<string, PendingApproval>();
  readonly #prompts = new Map<string, PendingPrompt>();
  /** Details of each turn's tool calls, for approval requests that omit them. */
  readonly #purposes = new WeakMap<Turn, Map<string, ToolCallPurpose>>();

  readonly approvals: ApprovalsFacet = {
    list: () => [...this.#approvals.values()].map((pending) => pending.request),
    resolve: (id, label) => this.#resolveApproval(id, label.trim()),
  };

  readonly askUser: AskUserFacet = {
    list: () => [...this.#prompts.values()].map((pending) => pending.prompt),
    resolve: (id, answers) => this.#resolvePrompt(id, answers),
  };

  constructor(deps: PendingQuestionsDeps) {
    this.#deps = deps;
  }

  raisesQuestion({ data }: E2aResponseFrame): boolean {
    const source = sourceOf(data);
    if (PROMPT_SOURCES.includes(source)) return parseAskUserQuestions(data.questions, { id: '', source }).length > 0;
    return APPROVAL_SOURCES.includes(source) && Object.keys(data).length > 0;
  }

  ingestAskUserQuestion(turn: Turn, frame: E2aResponseFrame): void {
    if (!this.raisesQuestion(frame)) return;
    const source = sourceOf(frame.data);
    const streams = [turn.streams.find(frame.requestId)?.requestId, turn.streams.live?.requestId];
    const pending = { turn, source, streams, isAnswered: false };
    const id = textOf(frame.data.request_id) ?? randomUUID();
    if (APPROVAL_SOURCES.includes(source)) this.#addApproval(id, pending, frame);
    else this.#addPrompt(id, pending, frame);
  }

  /** Also updates pending approvals, because a tool call may arrive after its approval request. */
  noteToolCall(turn: Turn, toolCallId: string, purpose: ToolCallPurpose): void {
    const purposes = this.#purposes.get(turn) ?? new Map<string, ToolCallPurpose>();
    this.#purposes.set(turn, purposes.set(toolCallId, purpose));
    for (const pending of this.#approvals.values()) {
      const { presentation } = pending.request;
      if (pending.turn !== turn || presentation.toolCallId !== toolCallId) continue;
      const commandText = purpose.commandText ?? presentation.commandText;
      const callGoal = presentation.callGoal ?? purpose.callGoal;
      if (commandText === presentation.commandText && callGoal === presentation.callGoal) continue;
      pending.request = {
        ...pending.request,
        presentation: { ...presentation, commandText, commandPreview: commandText, callGoal },
      };
      this.#deps.emit(turn, { type: 'approval', approval: pending.request });
    }
  }

  /** Whether the turn is still waiting for the user after this stream ends. */
  shouldHoldTurnForHitl(turn: Turn, requestId: string, hasAnswer: boolean): boolean {
    const open = [...this.#approvals.values(), ...this.#prompts.values()].filter(
      (pending) => pending.turn === turn && !pending.isAnswered,
    );
    // A final answer on a later stream means the agent is no longer waiting for earlier questions.
    return open.some((pending) => pending.streams.includes(requestId) || !hasAnswer);
  }

  clear(turn: Turn): void {
    for (const pending of [this.#approvals, this.#prompts]) {
      for (const [id, { turn: owner }] of pending) if (owner === turn) pending.delete(id);
    }
  }

  #addApproval(id: string, pending: Pending, { data, sequence }: E2aResponseFrame): void {
    const { turn } = pending;
    const [question] = Array.isArray(data.questions) ? data.questions : [];
    const toolCallId = approvalToolCallId(question) ?? id;
    const now = Date.now();
    const request: ApprovalRequest = {
      id,
      conversationId: turn.conversationId,
      status: 'pending',
      createdAtMs: now,
      expiresAtMs: now + APPROVAL_LIFETIME_MS,
      presentation: approvalPresentation(question, toolCallId, this.#purposes.get(turn)?.get(toolCallId)),
    };
    this.#approvals.set(id, { ...pending, request });
    this.#deps.emit(turn, { type: 'approval', approval: request }, sequence);
  }

  #addPrompt(id: string, pending: Pending, { data, sequence }: E2aResponseFrame): void {
    const { turn } = pending;
    const questions = parseAskUserQuestions(data.questions, { id, source: pending.source });
    const prompt: AskUserPrompt = {
      id,
      conversationId: turn.conversationId,
      status: 'pending',
      questions,
      createdAtMs: Date.now(),
    };
    this.#prompts.set(id, { ...pending, prompt });
    this.#deps.emit(turn, { type: 'ask-user', prompt }, sequence);
  }

  async #resolveApproval(id: string, label: string): Promise<void> {
    const pending = this.#approvals.get(id);
    if (!pending || !label) return;
    const isSent = await this.#answer(this.#approvals, id, pending, [{ selected_options: [label] }]);
    if (isSent && isRefusal(label)) {
      this.#deps.emit(pending.turn, { type: 'delta', text: '已拒绝该操作。\n\n' });
    }
  }

  async #resolvePrompt(id: string, answers: AskUserAnswer[]): Promise<void> {
    const pending = this.#prompts.get(id);
    // Report a stale choice, or the user would wait for a team that never starts.
    if (id.startsWith(NO_PLAN_PREFIX) && pending?.isAnswered !== false) {
      throw new ZarnError('这次选择已失效，请重新发起任务。', 'ASK_USER_STALE');
    }
    if (pending) await this.#answer(this.#prompts, id, pending, answers);
  }

  /** If sending fails, the question stays open so the user can retry. */
  async #answer(questions: Map<string, Pending>, id: string, pending: Pending, answers: object[]): Promise<boolean> {
    if (pending.isAnswered) return false;
    pending.isAnswered = true;
    try {
      await this.#deps.resume(pending.turn, id, { source: pending.source, answers });
    } catch (error) {
      pending.isAnswered = false;
      throw error;
    }
    if (questions.get(id) === pending) questions.delete(id);
    return true;
  }
}

function sourceOf(data: Fields): string {
  return textOf(data.source) ?? 'permission_interrupt';
}
