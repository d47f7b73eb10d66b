import { mkdir, rm } from 'node:fs/promises';
import {
  type Log,
  type UserArea,
  type UserScope,
  formatError,
  uidToKey,
  userDataRoot,
  writeUserIdentity,
} from '#core/base';
import { SerialQueue } from '#shared/lib/async';

export interface UserSessionDeps {
  dataDir: string;
  log: Log;
  /** Entered in this order and left in reverse. */
  areas(): UserArea[];
  /** Ends the running work of the login session, before any area is left. */
  invalidateSession?(): void;
  /** Deletes the folders created for the user outside their data root. */
  deleteUserFolders(root: string): Promise<void>;
  /** Clears the cookies and storage of embedded sites. */
  clearWebviewPartitions(): Promise<void>;
}

/** Tracks the signed-in user, and leaves and enters the user areas when the user changes. */
export class UserSessionCoordinator {
  readonly #deps: UserSessionDeps;
  readonly #switches = new SerialQueue();
  /** Set only after every area is entered, so that a failed switch can be retried. */
  #current: { user: UserScope; abort: AbortController } | undefined;

  constructor(deps: UserSessionDeps) {
    this.#deps = deps;
  }

  activeUser(): UserScope | undefined {
    return this.#current?.user;
  }

  enterUser(uid: string): Promise<void> {
    const { areas, dataDir, log } = this.#deps;
    return this.#switches.run(async () => {
      const key = uidToKey(uid);
      const root = userDataRoot(dataDir, key);
      // Without the folder the user would be signed in to an empty account that saves nothing.
      await mkdir(root, { recursive: true });
      await writeUserIdentity(root, uid.trim());
      if (this.#current?.user.key === key) return;
      this.#deps.invalidateSession?.();
      log.info(
        `[multi-user] 切换数据根: ${this.#current ? `users/${this.#current.user.key}` : '(未激活)'} -> users/${key}`,
      );
      const isOtherUser = this.#current !== undefined;
      await this.#leaveAreas();
      if (isOtherUser) await this.#clearWebviewPartitions();

      const abort = new AbortController();
      const user: UserScope = { uid: uid.trim(), key, root, signal: abort.signal };
      try {
        for (const area of areas()) await area.enter(user);
      } catch (error) {
        abort.abort();
        await this.#leaveAreas();
        throw error;
      }
      this.#current = { user, abort };
      log.info(`[multi-user] 数据根切换完成: users/${key}`);
    });
  }

  leaveUser(options: { deleteData?: boolean } = {}): Promise<void> {
    const { log } = this.#deps;
    this.#deps.invalidateSession?.();
    return this.#switches.run(async () => {
      const user = this.#current?.user;
      await this.#leaveAreas();
      if (options.deleteData && user) {
        await this.#deps
          .deleteUserFolders(user.root)
          .catch((error: unknown) => log.warn(`[multi-user] 清理默认工作空间失败（继续删除）: ${formatError(error)}`));
        try {
          // On Windows, a process that has just ended may hold its files a little longer.
          await rm(user.root, { recursive: true, force: true, maxRetries: 5 });
          log.info(`[multi-user] 已删除用户本机数据: users/${user.key}`);
        } catch (error) {
          log.warn(`[multi-user] 删除用户数据失败（残留可手工清理 ${user.root}）: ${formatError(error)}`);
        }
      }
      await this.#clearWebviewPartitions();
    });
  }

  async #clearWebviewPartitions(): Promise<void> {
    const { clearWebviewPartitions, log } = this.#deps;
    try {
      await clearWebviewPartitions();
      log.info('[multi-user] webview 持久分区（举报/预览/共享浏览器）站点数据已清理');
    } catch (error) {
      log.warn(`[multi-user] webview 分区清理失败（不影响注销）: ${formatError(error)}`);
    }
  }

  /** Idempotent: leaving an area that was never entered does nothing. */
  async #leaveAreas(): Promise<void> {
    this.#current?.abort.abort();
    this.#current = undefined;
    for (const area of this.#deps.areas().toReversed()) {
      try {
        await area.leave();
      } catch (error) {
        this.#deps.log.warn(`[multi-user] 断开用户服务失败（继续切换）: ${formatError(error)}`);
      }
    }
  }
}
