import { join } from 'node:path';
import { type Log, type UserArea, type UserScope, formatError, readJsonFile, writeFileAtomic } from '#core/base';
import {
  DEFAULT_SESSION_PERMISSION,
  type PermissionProfile,
  isPermissionProfile,
  strictestProfile,
} from '#shared/chat/permission';
import { SerialQueue } from '#shared/lib/async';
import { isFields } from '#shared/lib/fields';

type Limits = Map<string, PermissionProfile>;

function parseLimits(value: unknown): Limits | undefined {
  if (!isFields(value)) return undefined;
  return new Map(
    Object.entries(value).filter((entry): entry is [string, PermissionProfile] => isPermissionProfile(entry[1])),
  );
}

/**
 * The profile that the user last chose for each conversation. The page keeps the choice too, but the browser writes
 * its storage late, so after a crash the page may come back with access that the user had withdrawn.
 */
export class PermissionLimits implements UserArea {
  readonly #log: Pick<Log, 'warn'>;
  readonly #writes = new SerialQueue();
  #user: { file: string; limits: Limits } | undefined;

  constructor(log: Pick<Log, 'warn'>) {
    this.#log = log;
  }

  async enter({ root }: UserScope): Promise<void> {
    const file = join(root, 'permission-limits.json');
    const limits = await readJsonFile(file, parseLimits).catch((error: unknown) =>
      this.#log.warn(`读取任务权限失败: ${formatError(error)}`),
    );
    this.#user = { file, limits: limits ?? new Map() };
  }

  async leave(): Promise<void> {
    this.#user = undefined;
    await this.#writes.run(async () => {});
  }

  list(): Record<string, PermissionProfile> {
    return Object.fromEntries(this.#user?.limits ?? []);
  }

  /** Applies at once, and resolves when it is on disk. */
  async set(conversationId: string, profile: PermissionProfile): Promise<void> {
    if (!this.#user) throw new Error('请先登录');
    const { file, limits } = this.#user;
    limits.set(conversationId, profile);
    await this.#writes.run(() => writeFileAtomic(file, JSON.stringify(Object.fromEntries(limits))));
  }

  /** Returns the stricter of the requested profile and the user's last choice. */
  limit(conversationId: string, requested: PermissionProfile): PermissionProfile {
    // A choice made before the task existed arrives only with its first turn, and the phone's turns need it too.
    if (requested !== DEFAULT_SESSION_PERMISSION && this.#user && !this.#user.limits.has(conversationId)) {
      this.set(conversationId, requested).catch((error: unknown) =>
        this.#log.warn(`保存任务权限失败: ${formatError(error)}`),
      );
    }
    return strictestProfile([requested, this.#user?.limits.get(conversationId) ?? requested]) ?? requested;
  }
}
