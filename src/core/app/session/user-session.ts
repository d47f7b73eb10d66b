import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type Log,
  type UserArea,
  type UserScope,
  formatError,
  removePath,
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
      // What couldn't be deleted belongs to the user again.
      await rm(this.#deletionMark(key), { force: true });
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
      const key = options.deleteData ? this.#current?.user.key : undefined;
      if (key) {
        await mkdir(this.#deletionMarks, { recursive: true })
          .then(() => writeFile(this.#deletionMark(key), ''))
          .catch((error: unknown) => log.warn(`[multi-user] 删除标记未能写入: ${formatError(error)}`));
      }
      await this.#leaveAreas();
      if (key) await this.#deleteData(key);
      await this.#clearWebviewPartitions();
    });
  }

  /** Call it at a start without a signed-in user: the last run may have been killed while it signed the user out. */
  finishSignOut(): Promise<void> {
    return this.#switches.run(async () => {
      for (const key of await readdir(this.#deletionMarks).catch(() => [])) await this.#deleteData(key);
      await this.#clearWebviewPartitions();
    });
  }

  /** The folder with a mark for each user whose data is still to be deleted. */
  get #deletionMarks(): string {
    return join(this.#deps.dataDir, 'deletions');
  }

  #deletionMark(key: string): string {
    return join(this.#deletionMarks, key);
  }

  async #deleteData(key: string): Promise<void> {
    const { dataDir, deleteUserFolders, log } = this.#deps;
    const root = userDataRoot(dataDir, key);
    await deleteUserFolders(root).catch((error: unknown) =>
      log.warn(`[multi-user] 清理默认工作空间失败（继续删除）: ${formatError(error)}`),
    );
    try {
      await removePath(root);
      await rm(this.#deletionMark(key), { force: true });
      log.info(`[multi-user] 已删除用户本机数据: users/${key}`);
    } catch (error) {
      log.warn(`[multi-user] 删除用户数据失败（下次启动时重试 ${root}）: ${formatError(error)}`);
    }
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
