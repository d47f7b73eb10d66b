import { join } from 'node:path';
import { type Log, StateFile, type UserArea, type UserScope, recordsFormat } from '#core/base';
import {
  DEFAULT_SESSION_PERMISSION,
  type PermissionProfile,
  isPermissionProfile,
  isStricter,
  strictestProfile,
} from '#shared/chat/permission';

/** Applies the choice to running turns. Rejects if the agent goes on with the earlier one. */
export type PermissionChoiceListener = (conversationId: string, profile: PermissionProfile) => Promise<void>;

const FORMAT = recordsFormat({ parse: (value) => (isPermissionProfile(value) ? value : undefined) });

/**
 * The profile that the user last chose for each conversation. The page keeps the choice too, but the browser writes
 * its storage late, so after a crash the page may come back with access that the user had withdrawn.
 */
export class PermissionLimits implements UserArea {
  readonly #log: Pick<Log, 'warn'>;
  readonly #onChoice: PermissionChoiceListener;
  #file: StateFile<ReadonlyMap<string, PermissionProfile>> | undefined;

  constructor(log: Pick<Log, 'warn'>, onChoice: PermissionChoiceListener) {
    this.#log = log;
    this.#onChoice = onChoice;
  }

  async enter({ root }: UserScope): Promise<void> {
    const texts = { readFailure: '读取任务权限失败', writeFailure: '保存任务权限失败' };
    this.#file = new StateFile(join(root, 'permission-limits.json'), FORMAT, {
      log: this.#log,
      limitsAgent: true,
      ...texts,
    });
    await this.#file.open();
  }

  async leave(): Promise<void> {
    const file = this.#file;
    this.#file = undefined;
    await file?.close();
  }

  list(): Record<string, PermissionProfile> {
    return Object.fromEntries(this.#file?.state ?? []);
  }

  /** Returns undefined if the user has made no choice for the conversation. */
  choiceFor(conversationId: string): PermissionProfile | undefined {
    return this.#file?.state.get(conversationId);
  }

  of(conversationId: string): PermissionProfile {
    return this.choiceFor(conversationId) ?? DEFAULT_SESSION_PERMISSION;
  }

  /**
   * Applies at once, and resolves when it is on disk and the agent works with it. After a failure, withdrawn access stays
   * withdrawn, and new access is not given.
   */
  async set(conversationId: string, profile: PermissionProfile): Promise<void> {
    const file = this.#file;
    if (!file) throw new Error('请先登录');
    const earlier = this.of(conversationId);
    file.note((limits) => new Map(limits).set(conversationId, profile));
    try {
      await Promise.all([this.#onChoice(conversationId, profile), file.flush()]);
    } catch (error) {
      if (this.of(conversationId) === profile && isStricter(earlier, profile)) {
        file.note((limits) => new Map(limits).set(conversationId, earlier));
        await this.#onChoice(conversationId, earlier).catch(() => undefined);
      }
      throw error;
    }
  }

  /**
   * Call it when the user sends a question, with the profile that the page shows: a choice made before the task existed
   * arrives only with its first question. A stricter choice than the page's stays.
   */
  noteShown(conversationId: string, shown: PermissionProfile): void {
    if (shown === this.of(conversationId)) return;
    // The file may have a stricter choice that couldn't be read yet.
    this.#file?.note((limits) =>
      new Map(limits).set(conversationId, strictestProfile([shown, limits.get(conversationId) ?? shown])!),
    );
  }
}
