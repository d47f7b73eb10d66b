import { type FSWatcher, watch } from 'node:fs';
import { measureSync } from '#core/base';
import { errorMessage } from '#shared/lib/errors';

export interface WorktreeWatchDeps {
  watchId: string;
  root: string;
  fingerprint(): Promise<string>;
  log(line: string): void;
  onChanged(): void;
}

/** On Linux, Node emulates a recursive watch by walking the whole tree synchronously, which can take seconds. */
const WATCHES_SUBFOLDERS = process.platform !== 'linux';
/** Polling catches changes that the file watcher misses, such as commits. */
const WATCH_POLL_MS = 5_000;
const DEBOUNCE_MS = 500;
const LOG_GAP_MS = 500;

/** Notifies about every change to a working tree until closed. */
export class WorktreeWatch {
  readonly #deps: WorktreeWatchDeps;
  /** Undefined if the folder can't be watched, as on some network drives. */
  readonly #watcher: FSWatcher | undefined;
  readonly #poll: NodeJS.Timeout;
  #debounce: NodeJS.Timeout | undefined;
  #fingerprint: string | undefined;
  #isChecking = false;
  #isStale = false;
  #isClosed = false;
  #loggedAt = 0;

  constructor(deps: WorktreeWatchDeps) {
    this.#deps = deps;
    this.#watcher = this.#watchFiles();
    this.#poll = setInterval(() => void this.check('poll'), WATCH_POLL_MS);
  }

  /** Calls made during a check are coalesced into one more check. The first check only records the baseline. */
  async check(trigger: string): Promise<void> {
    this.#isStale = true;
    if (this.#isChecking) return;
    this.#isChecking = true;
    while (this.#isStale && !this.#isClosed) {
      this.#isStale = false;
      await this.#compare(trigger);
    }
    this.#isChecking = false;
  }

  close(): void {
    this.#isClosed = true;
    clearTimeout(this.#debounce);
    clearInterval(this.#poll);
    this.#watcher?.close();
  }

  #watchFiles(): FSWatcher | undefined {
    const { root } = this.#deps;
    const noteFailure = (error: unknown) => {
      clearTimeout(this.#debounce);
      this.#log(`文件监听异常，继续轮询: ${errorMessage(error)}`);
    };
    try {
      const watcher = measureSync('fs.watch', root, () =>
        watch(root, { recursive: WATCHES_SUBFOLDERS }, (kind, name) => this.#noteFile(kind, name)),
      );
      return watcher.on('error', noteFailure);
    } catch (error) {
      noteFailure(error);
      return undefined;
    }
  }

  async #compare(trigger: string): Promise<void> {
    try {
      const fingerprint = await this.#deps.fingerprint();
      const isChanged = this.#fingerprint !== undefined && this.#fingerprint !== fingerprint;
      this.#fingerprint = fingerprint;
      if (!isChanged || this.#isClosed) return;
      this.#log(`指纹变化（${trigger}），推送变更`);
      this.#deps.onChanged();
    } catch (error) {
      this.#log(`指纹读取失败（${trigger}）: ${errorMessage(error)}`);
    }
  }

  #noteFile(kind: string, name: string | null): void {
    // Ignore git's frequent internal writes.
    if (name && `/${name.replaceAll('\\', '/')}/`.includes('/.git/')) return;
    if (Date.now() - this.#loggedAt >= LOG_GAP_MS) {
      this.#loggedAt = Date.now();
      this.#log(`FS 事件 ${kind} ${name ?? '(无名)'}`);
    }
    clearTimeout(this.#debounce);
    this.#debounce = setTimeout(() => void this.check('fs'), DEBOUNCE_MS);
  }

  #log(text: string): void {
    this.#deps.log(`订阅(${this.#deps.watchId}) ${text}`);
  }
}
