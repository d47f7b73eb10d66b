import { type ChildProcess, spawn } from 'node:child_process';
import type { Log } from '#core/base';
import type { Platform } from '#shell';

export interface KeepAwakeDeps {
  platform: Pick<Platform, 'sleepBlocker'>;
  log: Pick<Log, 'warn'>;
}

/** Prevents system sleep while enabled and the core is running. */
export class KeepAwake {
  readonly #deps: KeepAwakeDeps;
  #blocker: ChildProcess | undefined;

  constructor(deps: KeepAwakeDeps) {
    this.#deps = deps;
  }

  set(enabled: boolean): void {
    if (!enabled) return this.dispose();
    if (this.#blocker) return;
    try {
      this.#start();
    } catch (error) {
      // `spawn` throws if a policy or a virus scanner blocks the program.
      this.#reportEnd(error);
    }
  }

  #start(): void {
    const [command, ...args] = this.#deps.platform.sleepBlocker;
    // The blocker exits when its stdin closes, which also happens if the core is killed.
    const blocker = spawn(command, args, { stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true });
    this.#blocker = blocker;
    // The process may already have exited when stdin is closed.
    blocker.stdin.on('error', () => undefined);
    const handleEnd = (reason: unknown) => {
      if (this.#blocker !== blocker) return;
      this.#blocker = undefined;
      this.#reportEnd(reason);
    };
    blocker.once('error', handleEnd);
    blocker.once('exit', (code) => handleEnd(`${command} ended with code ${code}`));
  }

  #reportEnd(reason: unknown): void {
    this.#deps.log.warn(`保持唤醒已失效: ${String(reason)}`);
  }

  dispose(): void {
    const blocker = this.#blocker;
    this.#blocker = undefined;
    blocker?.stdin?.end();
  }
}
