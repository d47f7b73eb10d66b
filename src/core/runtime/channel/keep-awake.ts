import { type ChildProcess, spawn } from 'node:child_process';
import type { Log } from '#core/base';
import type { Platform } from '#shell';

export interface KeepAwakeDeps {
  platform: Pick<Platform, 'sleepBlocker'>;
  log: Pick<Log, 'warn'>;
}

/** Keeps the computer from falling asleep while the user wants it, at most as long as the core runs. */
export class KeepAwake {
  readonly #deps: KeepAwakeDeps;
  #blocker: ChildProcess | undefined;

  constructor(deps: KeepAwakeDeps) {
    this.#deps = deps;
  }

  set(isWanted: boolean): void {
    if (!isWanted) return this.dispose();
    if (this.#blocker) return;
    const [command, ...args] = this.#deps.platform.sleepBlocker;
    // It ends with its input, which closes even when the core is killed.
    const blocker = spawn(command, args, { stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true });
    this.#blocker = blocker;
    // It may have ended by the time its input does.
    blocker.stdin.on('error', () => undefined);
    const handleEnd = (reason: unknown) => {
      if (this.#blocker !== blocker) return;
      this.#blocker = undefined;
      this.#deps.log.warn(`保持唤醒已失效: ${String(reason)}`);
    };
    blocker.once('error', handleEnd);
    blocker.once('exit', (code) => handleEnd(`${command} ended with code ${code}`));
  }

  dispose(): void {
    const blocker = this.#blocker;
    this.#blocker = undefined;
    blocker?.stdin?.end();
  }
}
