import type { FrameworkEvent } from '#shared/chat/events';
import { fieldsOf } from '#shared/lib/fields';

interface Card {
  kind: 'approval' | 'ask-user';
  /** The tool call that the card is about, if it names one. */
  callId?: string;
}

/** What a turn's agent and its team are doing, as far as their events tell. */
export class ToolActivity {
  /** The calls without a result, with the team member who made them. */
  readonly #calls = new Map<string, string | undefined>();
  /** What these calls do, as far as their events tell. */
  readonly #inputs = new Map<string, string>();
  /** The cards without an answer, oldest first. */
  readonly #cards = new Map<string, Card>();
  readonly #busyMembers = new Set<string>();

  openCards(kind?: Card['kind']): string[] {
    return [...this.#cards].flatMap(([id, card]) => (kind === undefined || card.kind === kind ? id : []));
  }

  /**
   * Whether nothing can go on without the user: every unfinished call has a card, and no member of the team does
   * anything else. Whether a stream pauses says nothing, because the agent may keep it open.
   */
  get isWaiting(): boolean {
    if (this.#cards.size === 0) return false;
    const named = [...this.#cards.values()].filter(({ callId }) => callId !== undefined && this.#calls.has(callId));
    const unnamedCards = this.#cards.size - named.length;
    const othersAtWork = [...this.#busyMembers].some((member) => ![...this.#calls.values()].includes(member));
    return this.#calls.size - named.length <= unnamedCards && !othersAtWork;
  }

  get openCalls(): string[] {
    return [...this.#inputs.values()];
  }

  get isTeamBusy(): boolean {
    return this.#busyMembers.size > 0;
  }

  /** Returns a function that opens the card again. */
  closeCard(cardId: string): () => void {
    const card = this.#cards.get(cardId);
    this.#cards.delete(cardId);
    return () => void (card && this.#cards.set(cardId, card));
  }

  /** Returns whether the event says anything about this. */
  observe(event: FrameworkEvent): boolean {
    switch (event.type) {
      case 'tool':
        this.#noteCall(event.toolCallId, event.phase);
        if (event.phase === 'result') this.#inputs.delete(event.toolCallId);
        else this.#inputs.set(event.toolCallId, Object.values(fieldsOf(event.input)).join(' '));
        return true;
      case 'approval':
        this.#cards.set(event.approval.id, { kind: event.type, callId: event.approval.presentation.toolCallId });
        return true;
      case 'ask-user':
        this.#cards.set(event.prompt.id, { kind: event.type });
        return true;
      case 'hitl-resolved':
        this.#cards.delete(event.interruptId);
        return true;
      case 'team':
        return this.#observeTeam(event.event);
      default:
        return false;
    }
  }

  #observeTeam(event: Extract<FrameworkEvent, { type: 'team' }>['event']): boolean {
    if (event.kind === 'member-tool') {
      this.#noteCall(event.toolCallId, event.phase, event.memberId);
      return true;
    }
    if (event.kind !== 'member-status' || !event.memberId) return false;
    if (event.status === 'busy') {
      this.#busyMembers.add(event.memberId);
      this.#forgetLeaderCalls();
    } else {
      this.#busyMembers.delete(event.memberId);
    }
    return true;
  }

  /**
   * Once a member begins, the leader's calls need no more permission: one has given the member its task, and any other
   * has been running since.
   */
  #forgetLeaderCalls(): void {
    const withCard = new Set([...this.#cards.values()].map(({ callId }) => callId));
    for (const [id, member] of this.#calls) if (!member && !withCard.has(id)) this.#calls.delete(id);
  }

  #noteCall(callId: string, phase: 'start' | 'result', member?: string): void {
    if (phase === 'start') this.#calls.set(callId, member);
    else this.#calls.delete(callId);
  }
}
