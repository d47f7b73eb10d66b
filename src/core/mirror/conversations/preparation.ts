import type { FrameworkService } from '#core/frameworks';
import type { TurnRegister } from '#core/turns';
import { DEFAULT_SESSION_PERMISSION, type PermissionProfile } from '#shared/chat/permission';
import { ZarnError } from '#shared/lib/errors';
import { isLikelyPhoneNativeConvId } from '#shared/mirror/ids';
import type { SignalOf } from '../frames/signals.ts';
import type { PhonePelvoSessionMap } from './session-map.ts';

type Agent = ReturnType<FrameworkService['getDovrinFramework']>;

/** The code of an error whose message is for the phone. */
export const TOPIC_DELETED = 'TOPIC_DELETED';

export interface PhonePreparationDeps {
  turns: Pick<TurnRegister, 'begin' | 'get' | 'of'>;
  agent: { permissions: Pick<Agent['permissions'], 'begin' | 'resume'>; chat: Pick<Agent['chat'], 'abort'> };
  sessionMap: Pick<PhonePelvoSessionMap, 'getByPhoneConvId'>;
  /** The user's last choice for a conversation. */
  permissionOf(conversationId: string): PermissionProfile;
  /** Whether the topic was deleted on this computer. The phone may not know yet. */
  isDeletedTopic(convId: string): boolean;
}

/** A message of the phone that changes which turns run. */
export type TurnMessage = SignalOf<'user'> | SignalOf<'hitl-resolved'> | SignalOf<'assistant-stopping'>;

/** Prepares the agent for a message of the phone. */
export class PhonePreparation {
  readonly #deps: PhonePreparationDeps;

  constructor(deps: PhonePreparationDeps) {
    this.#deps = deps;
  }

  /** Rejects if the agent must not get the message. */
  async prepare(message: TurnMessage): Promise<void> {
    if (message.kind === 'hitl-resolved') return this.#resume(message);
    await this.#stopWaitingTurn(message.convId);
    if (message.kind === 'user') await this.#begin(message);
  }

  /** The phone chooses the profile only for a topic that this computer hasn't seen. */
  async #begin({ convId, taskId, text, permissionProfile }: SignalOf<'user'>): Promise<void> {
    const { turns, agent, sessionMap, permissionOf, isDeletedTopic } = this.#deps;
    const sessionId = sessionMap.getByPhoneConvId(convId)?.localSessionId;
    const isFirstContact = !sessionId && isLikelyPhoneNativeConvId(convId);
    const profile = isFirstContact ? permissionProfile : permissionOf(sessionId ?? convId);
    const turn = turns.begin({ id: taskId, starter: 'phone', conversationId: sessionId, text });
    try {
      await agent.permissions.begin(turn, profile ?? DEFAULT_SESSION_PERMISSION);
      if (isDeletedTopic(convId)) throw new ZarnError('这个话题已在电脑上删除，请新建一个话题。', TOPIC_DELETED);
    } catch (error) {
      // The agent doesn't get the prompt, so nothing else would end the turn.
      turn.end('error');
      throw error;
    }
  }

  /** The user has answered the turn's card. A phone turn has at most one. */
  async #resume({ taskId }: SignalOf<'hitl-resolved'>): Promise<void> {
    const { turns, agent } = this.#deps;
    const turn = turns.get(taskId);
    if (!turn) return;
    for (const cardId of turn.openCards) turn.closeCard(cardId);
    await agent.permissions.resume(turn);
  }

  /**
   * A turn of the window that waits for the user has no open stream. So if the phone stops it, or asks something else in
   * its conversation, the agent drops it without a word.
   */
  async #stopWaitingTurn(convId: string): Promise<void> {
    const { turns, agent, sessionMap } = this.#deps;
    const conversationId = sessionMap.getByPhoneConvId(convId)?.localSessionId ?? convId;
    const isDropped = turns.of(conversationId).some(({ starter, state }) => starter !== 'phone' && state === 'waiting');
    // If the agent refuses to stop, the turn goes on.
    if (isDropped) await agent.chat.abort(conversationId).catch(() => undefined);
  }
}
