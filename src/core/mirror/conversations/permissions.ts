import type { FrameworkService } from '#core/frameworks';
import { DEFAULT_SESSION_PERMISSION, type PermissionProfile } from '#shared/chat/permission';
import { isLikelyPhoneNativeConvId, originTaskIdFromMobileHitlTaskId } from '#shared/mirror/ids';
import type { SignalOf } from '../frames/signals.ts';
import type { PhonePelvoSessionMap } from './session-map.ts';

export interface PhonePermissionsDeps {
  agent: ReturnType<FrameworkService['getDovrinFramework']>['permissions'];
  sessionMap: Pick<PhonePelvoSessionMap, 'getByPhoneConvId'>;
  /** The user's last choice for a conversation. */
  permissionOf(conversationId: string): PermissionProfile | undefined;
}

/** The agent has one profile for all turns, so a phone turn would otherwise run with that of the turn before it. */
export class PhonePermissions {
  readonly #deps: PhonePermissionsDeps;
  readonly #running = new Set<string>();

  constructor(deps: PhonePermissionsDeps) {
    this.#deps = deps;
  }

  /** The phone chooses the profile only for a topic that this computer hasn't seen. */
  begin({ convId, taskId, permissionProfile }: SignalOf<'user'>): Promise<void> {
    const { agent, sessionMap, permissionOf } = this.#deps;
    const sessionId = sessionMap.getByPhoneConvId(convId)?.localSessionId;
    const isFirstContact = !sessionId && isLikelyPhoneNativeConvId(convId);
    const profile = isFirstContact ? permissionProfile : permissionOf(sessionId ?? convId);
    this.#running.add(taskId);
    return agent.begin(taskId, profile ?? DEFAULT_SESSION_PERMISSION);
  }

  end(taskId: string): void {
    for (const id of [taskId, originTaskIdFromMobileHitlTaskId(taskId)]) {
      if (this.#running.delete(id)) void this.#deps.agent.end(id);
    }
  }

  async endAll(): Promise<void> {
    const running = [...this.#running];
    this.#running.clear();
    await Promise.all(running.map((id) => this.#deps.agent.end(id)));
  }
}
