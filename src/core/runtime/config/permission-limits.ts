import { join } from 'node:path';
import { type Log, StateFile, type UserArea, type UserScope, recordsFormat } from '#core/base';
import {
  DEFAULT_SESSION_PERMISSION,
  type PermissionProfile,
  isPermissionProfile,
  strictestProfile,
} from '#shared/chat/permission';

const FORMAT = recordsFormat({ parse: (value) => (isPermissionProfile(value) ? value : undefined) });

/**
 * The profile that the user last chose for each conversation. The page keeps the choice too, but the browser writes
 * its storage late, so after a crash the page may come back with access that the user had withdrawn.
 */
export class PermissionLimits implements UserArea {
  readonly #log: Pick<Log, 'warn'>;
  readonly #onChoice: (conversationId: string, profile: PermissionProfile) => void;
  #file: StateFile<ReadonlyMap<string, PermissionProfile>> | undefined;

  constructor(log: Pick<Log, 'warn'>, onChoice: (conversationId: string, profile: PermissionProfile) => void) {
    this.#log = log;
    this.#onChoice = onChoice;
  }

  async enter({ root }: UserScope): Promise<void> {
    const texts = { readFailure: '读取任务权限失败', writeFailure: '保存任务权限失败' };
    this.#file = new StateFile(join(root, 'permission-limits.json'), FORMAT, { log: this.#log, ...texts });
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

  /** Applies at once, and resolves when it is on disk. */
  async set(conversationId: string, profile: PermissionProfile): Promise<void> {
    if (!this.#file) throw new Error('请先登录');
    this.#file.note((limits) => new Map(limits).set(conversationId, profile));
    this.#onChoice(conversationId, profile);
    await this.#file.flush();
  }

  /** Returns the stricter of the requested profile and the user's last choice. */
  limit(conversationId: string, requested: PermissionProfile): PermissionProfile {
    const chosen = this.#file?.state.get(conversationId);
    // A choice made before the task existed arrives only with its first turn, and the phone's turns need it too.
    if (requested !== DEFAULT_SESSION_PERMISSION && !chosen) {
      // The file may have a stricter choice that couldn't be read yet.
      this.#file?.note((limits) =>
        limits.has(conversationId) ? limits : new Map(limits).set(conversationId, requested),
      );
    }
    return strictestProfile([requested, chosen ?? requested]) ?? requested;
  }
}
