import { existsSync } from 'node:fs';
import { mkdir, readdir, rmdir, writeFile } from 'node:fs/promises';
import { join, sep } from 'node:path';
import {
  type Log,
  type UserArea,
  type UserScope,
  formatError,
  readTextFile,
  removePath,
  uidToKey,
  userDataRoot,
  writeUserIdentity,
} from '#core/base';
import { KeyedQueue, SerialQueue } from '#shared/lib/async';

/** The content of a deletion's mark once the logs have been emptied for it. */
const LOGS_ARE_EMPTY = 'logs are empty';

export interface UserSessionDeps {
  dataDir: string;
  log: Log;
  /** Entered in this order and left in reverse. */
  areas(): UserArea[];
  /** Ends the running work of the login session, before any area is left. */
  invalidateSession?(): void;
  /** Empties the logs, which name the user's files and quote their answers. */
  emptyLogs(): Promise<void>;
  /** Deletes the folders created for the user outside their data root. Returns the files that list what is left. */
  deleteUserFolders(root: string): Promise<string[]>;
  /** Returns what belongs to the user in their data root, and stays when that is deleted. */
  keptFiles(root: string): string[];
  /** Clears the cookies and storage of embedded sites. */
  clearWebviewPartitions(): Promise<void>;
}

/** Tracks the signed-in user, and leaves and enters the user areas when the user changes. */
export class UserSessionCoordinator {
  readonly #deps: UserSessionDeps;
  readonly #switches = new SerialQueue();
  /** By user, because another one may sign in during a long deletion. */
  readonly #deletions = new KeyedQueue();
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
      // What couldn't be deleted belongs to the user again.
      await this.#deletions.run(key, () => removePath(this.#deletionMark(key)));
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
        for (const area of areas()) await area.enter?.(user);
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
      if (key) await this.#deletions.run(key, () => this.#deleteData(key));
      await this.#clearWebviewPartitions();
    });
  }

  /** Call it at each start: the last run may have been killed while it signed a user out. */
  async finishSignOut(): Promise<void> {
    // First, because the next sign-in needs its cookies.
    await this.#switches.run(async () => {
      if (!this.#current) await this.#clearWebviewPartitions();
    });
    for (const key of await readdir(this.#deletionMarks).catch(() => [])) {
      await this.#deletions.run(key, async () => {
        // The user may be back by now.
        if (existsSync(this.#deletionMark(key))) await this.#deleteData(key);
      });
    }
  }

  /** The folder with a mark for each user whose data is still to be deleted. */
  get #deletionMarks(): string {
    return join(this.#deps.dataDir, 'deletions');
  }

  #deletionMark(key: string): string {
    return join(this.#deletionMarks, key);
  }

  async #deleteData(key: string): Promise<void> {
    const { dataDir, emptyLogs, deleteUserFolders, keptFiles, log } = this.#deps;
    const root = userDataRoot(dataDir, key);
    const mark = this.#deletionMark(key);
    try {
      // Only once: a folder may be in use at many starts, and the later logs are needed to help the next user.
      if ((await readTextFile(mark)) !== LOGS_ARE_EMPTY) {
        await emptyLogs();
        await writeFile(mark, LOGS_ARE_EMPTY).catch(() => undefined);
      }
      const unfinished = await deleteUserFolders(root);
      await removeAllBut([...keptFiles(root), ...unfinished], root);
      if (unfinished.length > 0) throw new Error('部分任务文件夹未能删除');
      await removePath(mark);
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

async function removeAllBut(kept: readonly string[], path: string): Promise<void> {
  if (kept.includes(path)) return;
  if (!kept.some((each) => each.startsWith(path + sep))) return removePath(path);
  const removals = (await readdir(path)).map((name) => removeAllBut(kept, join(path, name)));
  // A file that is open doesn't keep the others from being deleted.
  await Promise.allSettled(removals);
  await Promise.all(removals);
  await rmdir(path).catch(() => undefined);
}
