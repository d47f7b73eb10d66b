import { readClipboard, writeClipboard } from '#shared/desktop/clipboard';
import type { ClipboardContent } from '#shared/desktop/embedded';
import type { DevToolsSession } from '../browser/devtools-session.ts';
import type { Targets } from './targets.ts';

/** Its clipboard functions exist only on secure sites. Nothing is ever requested from it. */
const ORIGIN = 'https://clipboard.invalid';
const NOTHING: ClipboardContent = { text: '', html: '', png: '' };

/** The clipboard of a headless browser, which is not the system's. An empty page of its own gives access to it. */
export class BrowserClipboard {
  readonly #targets: Targets;
  #page: Promise<DevToolsSession> | undefined;

  constructor(targets: Targets) {
    this.#targets = targets;
  }

  /** Opens the page in advance, because the user may go elsewhere right after copying something. */
  prepare(): void {
    this.#session().catch(() => undefined);
  }

  /**
   * Returns what has been copied, and removes it: a late second report of the same copy must not replace what the user
   * has copied elsewhere since.
   */
  async take(): Promise<ClipboardContent> {
    const content = (await this.#run(`(${String(readClipboard)})()`)) as ClipboardContent;
    if (Object.values(content).some(Boolean)) await this.clear();
    return content;
  }

  async write(content: ClipboardContent): Promise<void> {
    await this.#run(`(${String(writeClipboard)})(${JSON.stringify(content)})`);
  }

  clear(): Promise<void> {
    return this.write(NOTHING);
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
