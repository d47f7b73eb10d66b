import type { FrameworkService } from '#core/frameworks';
import type { TurnRegister } from '#core/turns';
import { DEFAULT_SESSION_PERMISSION, type PermissionProfile } from '#shared/chat/permission';
import { isLikelyPhoneNativeConvId } from '#shared/mirror/ids';
import type { SignalOf } from '../frames/signals.ts';
import type { PhonePelvoSessionMap } from './session-map.ts';

export interface PhonePermissionsDeps {
  turns: Pick<TurnRegister, 'begin' | 'get'>;
  agent: ReturnType<FrameworkService['getDovrinFramework']>['permissions'];
  sessionMap: Pick<PhonePelvoSessionMap, 'getByPhoneConvId'>;
  /** The user's last choice for a conversation. */
  permissionOf(conversationId: string): PermissionProfile | undefined;
}

/** Gives a phone turn its permissions before the agent gets the prompt or an answer. */
export class PhonePermissions {
  readonly #deps: PhonePermissionsDeps;

  constructor(deps: PhonePermissionsDeps) {
    this.#deps = deps;
  }

  /** The phone chooses the profile only for a topic that this computer hasn't seen. */
  async begin({ convId, taskId, text, permissionProfile }: SignalOf<'user'>): Promise<void> {
    const { turns, agent, sessionMap, permissionOf } = this.#deps;
    const sessionId = sessionMap.getByPhoneConvId(convId)?.localSessionId;
    const isFirstContact = !sessionId && isLikelyPhoneNativeConvId(convId);
    const profile = isFirstContact ? permissionProfile : permissionOf(sessionId ?? convId);
    const turn = turns.begin({ id: taskId, starter: 'phone', conversationId: sessionId, text });
    try {
      await agent.begin(turn, profile ?? DEFAULT_SESSION_PERMISSION);
    } catch (error) {
      // The agent doesn't get the prompt, so nothing else would end the turn.
      turn.end('error');
      throw error;
    }
  }

  /** The user has answered the turn's card. A phone turn has at most one. */
  async resume({ taskId }: SignalOf<'hitl-resolved'>): Promise<void> {
    const turn = this.#deps.turns.get(taskId);
    if (!turn) return;
    const reopenings = turn.openCards.map((cardId) => turn.closeCard(cardId));
    try {
      await this.#deps.agent.resume(turn);
    } catch (error) {
      for (const reopen of reopenings) reopen();
      throw error;
    }
  }
}
