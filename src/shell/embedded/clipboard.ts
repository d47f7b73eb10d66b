import { readClipboard, writeClipboard } from '#shared/desktop/clipboard';
import type { ClipboardContent } from '#shared/desktop/embedded';
import { SerialQueue } from '#shared/lib/async';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import type { Targets } from './targets.ts';

/** Its clipboard functions exist only on secure sites. Nothing is ever requested from it. */
const ORIGIN = 'https://clipboard.invalid';
const NOTHING: ClipboardContent = { text: '', html: '', png: '' };

/** The clipboard of a headless browser, which is not the system's. An empty page of its own gives access to it. */
export class BrowserClipboard {
  readonly #targets: Targets;
  /** One at a time, because all pages share the clipboard. */
  readonly #uses = new SerialQueue();
  #page: Promise<DevToolsSession> | undefined;

  constructor(targets: Targets) {
    this.#targets = targets;
  }

  /** Opens the page in advance, because the user may go elsewhere right after copying something. */
  prepare(): void {
    this.#session().catch(() => undefined);
  }

  /** Returns what a script of a page has copied. */
  take(): Promise<ClipboardContent> {
    return this.#uses.run(() => this.#take());
  }

  /** Returns what `copy` copies, which may be nothing. */
  takeFrom(copy: () => Promise<unknown>): Promise<ClipboardContent> {
    return this.#uses.run(async () => {
      // What was copied before must not pass for it.
      await this.#write(NOTHING).catch(() => undefined);
      await copy();
      return this.#take();
    });
  }

  /** Holds `content` only until `paste` has ended, since it is meant for one page. */
  async lend(content: ClipboardContent, paste: () => Promise<unknown>): Promise<void> {
    await this.#uses.run(async () => {
      await this.#write(content);
      await paste();
      await this.#write(NOTHING);
    });
  }

  /** Removes what it returns: a second report of the same copy must not replace what the user has copied since. */
  async #take(): Promise<ClipboardContent> {
    const content = (await this.#run(`(${String(readClipboard)})()`)) as ClipboardContent;
    if (Object.values(content).some(Boolean)) await this.#write(NOTHING);
    return content;
  }

  async #write(content: ClipboardContent): Promise<void> {
    await this.#run(`(${String(writeClipboard)})(${JSON.stringify(content)})`);
  }

  async #run(expression: string): Promise<unknown> {
    const session = await this.#session();
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  #session(): Promise<DevToolsSession> {
    return (this.#page ??= this.#open());
  }

  async #open(): Promise<DevToolsSession> {
    try {
      const { browser } = this.#targets;
      const { browserContextId } = await browser.send('Target.createBrowserContext', {});
      const permissions = ['clipboardReadWrite' as const];
      await browser.send('Browser.grantPermissions', { browserContextId, permissions });
      const { session } = await this.#targets.openEmpty(browserContextId, ORIGIN);
      void session.closed.then(() => (this.#page = undefined));
      // The browser refuses access to a page without the focus.
      await session.send('Emulation.setFocusEmulationEnabled', { enabled: true });
      return session;
    } catch (error) {
      this.#page = undefined;
      throw error;
    }
  }
}
