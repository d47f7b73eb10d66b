import type { ConversationReportSink } from '#core/reports';
import type { Turn, TurnRegister } from '#core/turns';
import { offersAllowOnce } from '#shared/chat/card-questions';
import type { EventOf } from '#shared/chat/events';
import type { ApprovalRequest } from '#shared/chat/questions';
import { BoundedMap } from '#shared/lib/bounded-map';
import { originTaskIdFromMobileHitlTaskId } from '#shared/mirror/ids';
import { mobileMirrorToChatStreamEvents } from '../frames/chat-events.ts';
import type { MobileMirrorSignal, SignalOf } from '../frames/signals.ts';
import { announceChange, type MirrorContext } from './context.ts';
import type { OpenCards } from './open-cards.ts';
import type { SentFiles } from './sent-files.ts';
import { downloadMissing, type PhoneFilesDeps, withSavedCopies } from './user-files.ts';

const MAX_ENDED_TURNS = 1000;
const MAX_SENT_NAMES = 1000;

export interface MirroredTurnsDeps extends MirrorContext {
  register: Pick<TurnRegister, 'begin' | 'get' | 'of'>;
  cards: OpenCards;
  /** Whether the user has allowed the call already. */
  isAllowed(turn: Turn | undefined, source: string, approval: ApprovalRequest): boolean;
  files: PhoneFilesDeps;
  reports: Pick<ConversationReportSink, 'rememberLatestInteractionId'>;
  sentFiles: Pick<SentFiles, 'keep'>;
  mobileMessageNotify(conversationId: string, text: string, deviceType?: string): void;
  /** Makes the channel end a turn that it hasn't finished. */
  cancelTurn(taskId: string): void;
}

/** Replays the signals of phone turns in their local conversations. Each turn ends once. */
export class MirroredTurns {
  readonly #deps: MirroredTurnsDeps;
  readonly #ended = new BoundedMap<true>(MAX_ENDED_TURNS);
  readonly #sentNames = new BoundedMap<true>(MAX_SENT_NAMES);
  /** The answer of each running turn so far. */
  readonly #answers = new Map<string, string>();

  constructor(deps: MirroredTurnsDeps) {
    this.#deps = deps;
  }

  /** Ends the running turns of a conversation as aborted. */
  endAll(conversationId: string): void {
    for (const { id, starter } of this.#deps.register.of(conversationId)) {
      if (starter !== 'phone') continue;
      this.deliver({ kind: 'assistant-done', convId: '', taskId: id, cancelled: true }, conversationId);
      // The channel would go on waiting for the answer to a card, and so would the phone.
      this.#deps.cancelTurn(id);
    }
  }

  deliver(received: MobileMirrorSignal, conversationId: string, applyClientPermission = false): void {
    const { cards, emit } = this.#deps;
    if (received.kind === 'user') return this.#begin(received, conversationId, applyClientPermission);
    if (received.kind === 'hitl-resolved') return cards.applyMobileHitlResolved(conversationId, received);

    // After a card, the channel may go on under the task id of the answer.
    const taskId = this.#deps.register.get(received.taskId)
      ? received.taskId
      : originTaskIdFromMobileHitlTaskId(received.taskId);
    if (this.#ended.has(taskId)) return;
    const signal = { ...received, taskId };
    const answer = this.#answers.get(taskId) ?? '';
    if (signal.kind === 'assistant-delta') this.#answers.set(taskId, (signal.replace ? '' : answer) + signal.text);
    if (signal.kind === 'assistant-done') {
      this.#forget(taskId);
      // The window doesn't follow a turn beside another one, so it hasn't seen the reason that the agent gave.
      const isBeside = this.#deps.register.of(conversationId).some(({ id }) => id !== taskId);
      if (signal.error && answer && isBeside) signal.error = answer;
    }

    for (const event of mobileMirrorToChatStreamEvents(signal, conversationId, answer)) {
      if ('questions' in signal) {
        const turn = this.#deps.register.get(taskId);
        cards.rememberMobileHitl(signal, event as EventOf<'approval' | 'ask-user'>, turn?.syncId);
        const isAllowed = () => event.type === 'approval' && this.#deps.isAllowed(turn, signal.source, event.approval);
        if (event.type === 'approval' && offersAllowOnce(event.approval) && isAllowed()) {
          void cards.allow(event.approval.id, isAllowed, () => emit(event));
          continue;
        }
      }
      emit(event);
    }
    if (signal.kind === 'assistant-done') announceChange(this.#deps, conversationId);
  }

  #forget(taskId: string): void {
    this.#answers.delete(taskId);
    this.#ended.set(taskId, true);
    this.#deps.cards.closeCardsOfTurn(taskId);
  }

  #begin(signal: SignalOf<'user'>, conversationId: string, applyClientPermission: boolean): void {
    const { register, emit, reports, mobileMessageNotify } = this.#deps;
    const { taskId, text, syncInteractionId, workspacePath } = signal;
    this.#answers.delete(taskId);
    this.#ended.delete(taskId);
    const turn = register.begin({ id: taskId, starter: 'phone', text });
    turn.conversationId = conversationId;
    turn.syncId = syncInteractionId;
    turn.own(() => this.#forget(taskId));
    if (syncInteractionId) reports.rememberLatestInteractionId({ conversationId, syncInteractionId, runId: taskId });

    const files = withSavedCopies(this.#deps.files, signal.files ?? [], this.#sentNames, workspacePath);
    const permissionProfile = applyClientPermission ? signal.permissionProfile : undefined;
    for (const event of mobileMirrorToChatStreamEvents({ ...signal, files, permissionProfile }, conversationId)) {
      emit(event);
      if (event.type !== 'message') continue;
      this.#deps.sentFiles.keep(event.message);
      void this.#downloadFiles({ ...signal, files }, event);
    }
    mobileMessageNotify(conversationId, text, signal.senderDeviceType);
    announceChange(this.#deps, conversationId);
  }

  /** Emits only the message again, because the turn may have ended by then. */
  async #downloadFiles({ files = [], workspacePath }: SignalOf<'user'>, event: EventOf<'message'>): Promise<void> {
    const downloaded = await downloadMissing(this.#deps.files, files, workspacePath);
    if (!downloaded) return;
    const { conversationId, message } = event;
    const texts = message.blocks.filter(({ type }) => type !== 'file');
    const blocks = [...texts, ...downloaded.map((file) => ({ type: 'file' as const, ...file }))];
    const question = { ...message, blocks };
    this.#deps.sentFiles.keep(question);
    this.#deps.emit({ ...event, message: question });
    this.#deps.emit({ type: 'conversation-changed', conversationId });
  }
}
