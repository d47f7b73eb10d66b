import type { OpenTurn, OpenTurnState } from '#shared/chat/chat';
import type { FrameworkEvent } from '#shared/chat/events';
import type { PermissionProfile } from '#shared/chat/permission';
import { ToolActivity } from './tool-activity.ts';

export type TurnEnding = 'done' | 'error' | 'aborted';
type Release = (ending: TurnEnding) => void | Promise<void>;

/**
 *   sending ──► working ◄──► waiting
 *      └───────────┴────────────┴──► ended
 *
 * "sending" lasts until the agent has accepted the turn, "waiting" as long as nothing can go on without the user.
 */
export type TurnState = OpenTurnState | 'ended';

/** What follows from each state. `isWithAgent`: the agent has accepted the turn and hasn't ended it. */
const MEANING: Record<TurnState, { isWithAgent: boolean; needsPermissions: boolean }> = {
  sending: { isWithAgent: false, needsPermissions: true },
  working: { isWithAgent: true, needsPermissions: true },
  waiting: { isWithAgent: true, needsPermissions: false },
  ended: { isWithAgent: false, needsPermissions: false },
};

export interface TurnStart {
  id: string;
  starter: 'window' | 'phone' | 'schedule' | 'agent';
  /** Not known yet for the first message of a new topic of the phone, and for a scheduled task that is due. */
  conversationId?: string;
  text?: string;
  startedAt?: number;
}

/** One turn, from its question to its end. What belongs to it is released when it ends. */
export class Turn {
  readonly id: string;
  readonly starter: TurnStart['starter'];
  text: string;
  readonly startedAt: number;
  /** The id by which the cloud and the user's other devices know the turn. */
  syncId?: string;
  /** Why the core stops the turn. It then ends with this error. */
  stopReason?: string;
  #state: TurnState = 'sending';
  #conversationId: string | undefined;
  #resumedAt: number;
  #profile: PermissionProfile | undefined;
  readonly #tools = new ToolActivity();
  readonly #releases: Release[] = [];
  readonly #onChange: () => void;

  constructor({ id, starter, conversationId, text = '', startedAt = Date.now() }: TurnStart, onChange: () => void) {
    this.id = id;
    this.starter = starter;
    this.#conversationId = conversationId;
    this.text = text;
    this.startedAt = startedAt;
    this.#resumedAt = startedAt;
    this.#onChange = onChange;
  }

  get state(): TurnState {
    return this.#state === 'working' && this.#tools.isWaiting ? 'waiting' : this.#state;
  }

  get isWithAgent(): boolean {
    return MEANING[this.state].isWithAgent;
  }

  get conversationId(): string | undefined {
    return this.#conversationId;
  }

  set conversationId(id: string | undefined) {
    this.#conversationId = id;
    this.#onChange();
  }

  /**
   * The agent may also record an end when it pauses for the user or for its team. So only an end that was recorded after
   * this time is the turn's own. It is `Infinity` during a pause.
   */
  get busySince(): number {
    return this.state === 'waiting' || this.#tools.isTeamBusy ? Infinity : this.#resumedAt;
  }

  /** The permissions that the turn needs right now. A turn that waits for the user needs none. */
  get profileInUse(): PermissionProfile | undefined {
    return MEANING[this.state].needsPermissions ? this.#profile : undefined;
  }

  get profile(): PermissionProfile | undefined {
    return this.#profile;
  }

  set profile(profile: PermissionProfile | undefined) {
    this.#profile = profile;
    this.#onChange();
  }

  /**
   * Whether the agent asks only because of another turn, whose stricter profile is in force. With full access it wouldn't
   * ask, so the user has allowed the call already.
   */
  isAskedForAnother(source: string): boolean {
    return source === 'permission_interrupt' && this.#profile === 'full_access';
  }

  /** The ids of the cards that wait for an answer, oldest first. */
  get openCards(): string[] {
    return this.#tools.openCards();
  }

  get openApprovals(): string[] {
    return this.#tools.openCards('approval');
  }

  /** What the tool calls do that have no result yet, such as the command that runs. */
  get openCalls(): string[] {
    return this.#tools.openCalls;
  }

  /** Adds something that lasts as long as the turn. It is released at once if the turn has already ended. */
  own(release: Release): void {
    if (this.#state === 'ended') void release('aborted');
    else this.#releases.push(release);
  }

  /** The agent has accepted the turn. */
  accept(): void {
    if (this.#state !== 'sending') return;
    this.#state = 'working';
    this.#onChange();
  }

  /**
   * Call it before the answer is sent, because the agent goes on at once. Returns a function that opens the card again,
   * in case the answer can't be sent.
   */
  closeCard(cardId: string): () => void {
    const reopen = this.#tools.closeCard(cardId);
    this.#resumedAt = Date.now();
    this.#onChange();
    return () => {
      reopen();
      this.#onChange();
    };
  }

  observe(event: FrameworkEvent): void {
    if (this.#state === 'ended') return;
    this.accept();
    const isTeamWork = event.type === 'team' && event.event.kind !== 'round-complete';
    if (isTeamWork || event.type === 'hitl-resolved') this.#resumedAt = Date.now();
    if (this.#tools.observe(event)) this.#onChange();
  }

  /** Releases in reverse order. Later calls do nothing. */
  end(ending: TurnEnding): void {
    if (this.#state === 'ended') return;
    this.#state = 'ended';
    for (const release of this.#releases.splice(0).reverse()) void release(ending);
    this.#onChange();
  }

  /** Undefined until the conversation is known, and once the turn has ended. */
  describe(): OpenTurn | undefined {
    const { id: runId, conversationId, state, startedAt, text } = this;
    if (conversationId === undefined || state === 'ended') return undefined;
    return { conversationId, runId, state, startedAt, text, isAskedHere: this.starter === 'window' };
  }
}
