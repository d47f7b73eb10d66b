import { type PermissionProfile, strictestProfile } from '#shared/chat/permission';

/**
 * Every turn has its own profile, but the agent knows only one for all: while several turns run, the strictest
 * holds, so that no turn loses the questions its user asked for.
 */
export class TurnPermissions {
  readonly #apply: (profile: PermissionProfile) => Promise<boolean>;
  readonly #turns = new Map<string, PermissionProfile>();

  constructor(apply: (profile: PermissionProfile) => Promise<boolean>) {
    this.#apply = apply;
  }

  /** Before a turn starts. True: the agent has to read its permissions again. Fails when they could not be written. */
  async begin(runId: string, profile: PermissionProfile): Promise<boolean> {
    this.#turns.set(runId, profile);
    try {
      return await this.#applyStrictest();
    } catch (error) {
      this.#turns.delete(runId);
      throw error;
    }
  }

  /** After a turn ended, however it ended. Answers as `begin` does. */
  async end(runId: string): Promise<boolean> {
    return this.#turns.delete(runId) ? this.#applyStrictest() : false;
  }

  async #applyStrictest(): Promise<boolean> {
    const profile = strictestProfile(this.#turns.values());
    return profile ? this.#apply(profile) : false;
  }
}
