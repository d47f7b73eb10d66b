import { withTimeout } from '#shared/lib/async';
import { ZarnError } from '#shared/lib/errors';
import type { Instance } from '../instance.ts';
import type { WindowBrowser } from './window-browser.ts';

export interface WindowLifeDeps {
  instance: Pick<Instance, 'setWindow'>;
  /** Opens the window at a URL fragment, or else where it was closed. */
  start(fragment?: string): WindowBrowser;
  focus(): Promise<void>;
  /** Whether the application goes on without its window. */
  outlivesWindow(): Promise<boolean>;
  /** Also called when the application quits. */
  onClosed(): void;
  /** Called when a window that the user has asked for by a second launch fails to open, or hangs. */
  onShowFailed(error: unknown): void;
  onReopened(): void;
}

/** A second launch waits no longer for a window that doesn't answer. */
const FOCUS_TIMEOUT_MS = 15_000;
const WINDOW_HANGS = '应用已经在运行，但它的窗口没有响应。请稍后再试；如果一直这样，请退出应用后重新启动。';
/** If the system is shutting down, this process hears of it, too, before the window would open again. */
const RECOVERY_DELAY_MS = 1000;
/** A window that crashes more often stays closed until the user opens it. */
const MAX_RECOVERIES = 3;
const RECOVERY_PERIOD_MS = 10 * 60_000;

/**
 * Opens the window, and opens it again on request for as long as the application outlives it. One that has crashed opens
 * again by itself.
 */
export class WindowLife {
  readonly #deps: WindowLifeDeps;
  #browser: WindowBrowser;
  #isOpen = true;
  #isDisposed = false;
  /** Opens the closed window, and resolves once it is open. */
  #reopen: (fragment?: string) => Promise<void> = async () => undefined;
  #recoveries: number[] = [];
  /** Resolves when the window has closed for good; rejects if the application can't go on without one that failed to open. */
  readonly ended: Promise<void>;

  constructor(deps: WindowLifeDeps) {
    this.#deps = deps;
    this.#browser = deps.start();
    this.ended = this.#run();
    // Avoids an unhandled rejection if this fails before the caller awaits it.
    this.ended.catch(() => undefined);
  }

  /** The browser of the open window, or of the last one. */
  get browser(): WindowBrowser {
    return this.#browser;
  }

  get isOpen(): boolean {
    return this.#isOpen;
  }

  /** Focuses the window. A closed one opens again, at `fragment` if that is given. Rejects if it fails to open. */
  async show(fragment?: string): Promise<void> {
    if (!this.#isOpen) return this.#reopen(fragment);
    // The start may take long, and reports its own failure.
    await this.#browser.opened.catch(() => undefined);
    await withTimeout(this.#deps.focus(), FOCUS_TIMEOUT_MS, () => {
      throw new ZarnError(WINDOW_HANGS, 'WINDOW_FAILED');
    });
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    this.#deps.instance.setWindow(undefined);
    await this.#browser.end();
  }

  #mayRecover(): boolean {
    const now = performance.now();
    this.#recoveries = this.#recoveries.filter((at) => now - at < RECOVERY_PERIOD_MS);
    return this.#recoveries.length < MAX_RECOVERIES && this.#recoveries.push(now) > 0;
  }

  async #run(): Promise<void> {
    const { instance, start, outlivesWindow, onClosed, onReopened, onShowFailed } = this.#deps;
    const target = { focus: () => this.show().catch(onShowFailed) };
    for (let isFirst = true; ; isFirst = false) {
      let failure: unknown;
      try {
        await Promise.race([this.#browser.opened, this.#browser.closed]);
        if (!this.#isDisposed) instance.setWindow(target);
        await this.#browser.closed;
      } catch (error) {
        if (isFirst) throw error;
        // Tasks may be running, so a later window that fails to open counts as closed.
        failure = error;
      }

      this.#isOpen = false;
      onClosed();
      // A second launch waits until it is clear whether this process stays.
      instance.setWindow(undefined);
      let resolveStarted = (_browser: WindowBrowser) => {};
      const started = new Promise<WindowBrowser>((resolve) => (resolveStarted = resolve));
      const reopenRequested = new Promise<string | undefined>((resolve) => {
        this.#reopen = async (fragment) => {
          resolve(fragment);
          const { opened } = await started;
          await opened.catch((error: unknown) => {
            if (!this.#isDisposed) throw error;
          });
        };
      });
      const exited = this.#browser.end();
      const recovers = (await this.#browser.crashed) && this.#mayRecover();
      if (recovers) setTimeout(() => void this.#reopen().catch(() => undefined), RECOVERY_DELAY_MS);
      else if (!(await outlivesWindow())) {
        if (failure) throw failure;
        return;
      }
      if (this.#isDisposed) return;
      instance.setWindow(target);

      // The next browser can't use the profile until this one has exited.
      const [fragment] = await Promise.all([reopenRequested, exited]);
      if (this.#isDisposed) return;
      this.#browser = start(fragment);
      this.#isOpen = true;
      resolveStarted(this.#browser);
      onReopened();
    }
  }
}
