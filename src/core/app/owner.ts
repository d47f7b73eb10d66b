import { formatError } from './log/masks.ts';
import type { Log } from './log/logger.ts';

type Dispose = () => void | Promise<void>;

/** Closes what was opened, the latest first. */
export class Owner {
  readonly #log: Pick<Log, 'warn'>;
  readonly #disposers: Dispose[] = [];

  constructor(log: Pick<Log, 'warn'>) {
    this.#log = log;
  }

  add(dispose: Dispose): void {
    this.#disposers.push(dispose);
  }

  async dispose(): Promise<void> {
    for (let dispose = this.#disposers.pop(); dispose; dispose = this.#disposers.pop()) {
      try {
        await dispose();
      } catch (error) {
        this.#log.warn(`[app] 资源关闭失败: ${formatError(error)}`);
      }
    }
  }
}
