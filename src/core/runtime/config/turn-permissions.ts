import { type PermissionProfile, strictestProfile } from '#shared/chat/permission';

/**
 * Each turn has its own profile, but the agent supports only one at a time. With concurrent turns the strictest
 * applies, so that no turn skips the approval prompts the user asked for.
 */
export class TurnPermissions {
  readonly #apply: (profile: PermissionProfile) => Promise<boolean>;
  readonly #turns = new Map<string, PermissionProfile>();

  constructor(apply: (profile: PermissionProfile) => Promise<boolean>) {
    this.#apply = apply;
  }

  /** Call before a turn starts. Returns true if the agent must reload its permissions. Throws if the write fails. */
  async begin(runId: string, profile: PermissionProfile): Promise<boolean> {
    this.#turns.set(runId, profile);
    try {
      return await this.#applyStrictest();
    } catch (error) {
      this.#turns.delete(runId);
      throw error;
    }
  }

  /** Call after a turn ends, whatever its outcome. Returns true if the agent must reload its permissions. */
  async end(runId: string): Promise<boolean> {
    return this.#turns.delete(runId) ? this.#applyStrictest() : false;
  }

  async #applyStrictest(): Promise<boolean> {
    const profile = strictestProfile(this.#turns.values());
    return profile ? this.#apply(profile) : false;
  }
}
