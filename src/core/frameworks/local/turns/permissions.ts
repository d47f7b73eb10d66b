import type { Log } from '#core/base';
import type { Turn, TurnRegister } from '#core/turns';
import type { PermissionProfile } from '#shared/chat/permission';
import { SerialQueue } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import type { RezuveVovizClient } from '../link/client.ts';

const RELOAD_PERMISSIONS_TIMEOUT_MS = 15_000;

export interface AgentPermissionsDeps {
  client: Pick<RezuveVovizClient, 'request' | 'isConnected'>;
  turns: Pick<TurnRegister, 'profileInForce' | 'onChange'>;
  /** Writes the profile to the agent's settings. Resolves to true if the agent has to reload them. */
  applyPermissionProfile(profile: PermissionProfile): Promise<boolean>;
  /** Returns the user's last choice for the conversation, if there is one. */
  chosenPermission(conversationId: string): PermissionProfile | undefined;
  /** Aborted when the user's session ends. */
  signal: AbortSignal;
  log: Log;
}

/** Keeps the agent's permissions at the strictest profile of the turns at work. */
export class AgentPermissions {
  readonly #deps: AgentPermissionsDeps;
  readonly #updates = new SerialQueue();
  /** What the last update applies or has applied. Undefined after a failure. */
  #latest: PermissionProfile | undefined;
  /** An update that hasn't begun, so it will apply what is in force by then. */
  #next: Promise<void> | undefined;

  constructor(deps: AgentPermissionsDeps) {
    this.#deps = deps;
    deps.turns.onChange(() => {
      // On failure the earlier profile stays active, and the writer logs the error.
      if (deps.turns.profileInForce !== this.#latest) void this.update().catch(() => undefined);
    }, deps.signal);
  }

  /**
   * Call it before the agent gets the turn. The given profile is for a scheduled run, and for a conversation in which the
   * user has chosen none: their choice may have changed since the turn was sent. Rejects if it could not be applied.
   */
  async begin(turn: Turn, profile: PermissionProfile): Promise<void> {
    const { conversationId, starter, profile: earlier } = turn;
    const chosen = conversationId && starter !== 'schedule' && this.#deps.chosenPermission(conversationId);
    turn.profile = chosen || profile;
    try {
      await this.update();
    } catch (error) {
      turn.profile = earlier;
      throw error;
    }
  }

  /**
   * Call it before the agent gets the answer to a card. While the turn was waiting, the agent may have worked with
   * another profile. Rejects if the turn's own could not be applied.
   */
  async resume(turn: Turn): Promise<void> {
    if (turn.profile) await this.begin(turn, turn.profile);
  }

  /** Resolves once the agent works with the profile that is in force now. Rejects if it could not be applied. */
  update(): Promise<void> {
    this.#next ??= this.#updates.run(async () => {
      this.#next = undefined;
      const profile = this.#deps.turns.profileInForce;
      // Set before it is applied, so that a change during the update causes another one.
      this.#latest = profile;
      try {
        if (profile && (await this.#deps.applyPermissionProfile(profile))) await this.reload();
      } catch (error) {
        this.#latest = undefined;
        throw error;
      }
    });
    return this.#next;
  }

  /** Has a connected agent read its permissions again. Never rejects. */
  async reload(): Promise<void> {
    const { client, log } = this.#deps;
    // The agent reads its permissions on startup anyway.
    if (!client.isConnected()) return;
    try {
      await client.request('agent.reload_config', { reload_scopes: ['permissions'] }, RELOAD_PERMISSIONS_TIMEOUT_MS);
    } catch (error) {
      log.warn(`[permission] agent.reload_config 失败（yaml 已落盘，下次权限检查读盘兜底）: ${errorMessage(error)}`);
    }
  }
}
