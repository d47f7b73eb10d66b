/*
 * Keeps a stack of cleanup functions, which `dispose` pops and awaits in turn, logging a failure
 * instead of stopping at it.
 */
import type { Log } from './log/logger.ts';
import { formatError } from './log/masks.ts';

type Dispose = () => void | Promise<void>;

/** Disposes resources in reverse order. A resource added after disposal is disposed immediately. */
export class Owner {
  readonly #log: Pick<Log, 'warn'>;
  readonly #disposers: Dispose[] = [];
  #disposed = false;

  constructor(log: Pick<Log, 'warn'>) {
    this.#log = log;
  }

  add(dispose: Dispose): void {
    this.#disposers.push(dispose);
    if (this.#disposed) void this.dispose();
  }

  async dispose(): Promise<void> {
    this.#disposed = true;
    // Popping before the await means that overlapping calls can't run the same entry twice.
    for (let dispose = this.#disposers.pop(); dispose; dispose = this.#disposers.pop()) {
      try {
        await dispose();
      } catch (error) {
        this.#log.warn(`[app] 资源关闭失败: ${formatError(error)}`);
      }
    }
  }
}
