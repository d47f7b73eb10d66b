import { appendFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { SerialQueue } from '#shared/lib/async';
import type { Pages } from './pages.ts';

/** The sites that have shown sign-in pages, and what they store in the window's browser. */
export class SignInSites {
  /** Lists their origins, because the browser can clear a site's storage only by its name. */
  readonly #file: string;
  readonly #pages: () => Pages;
  readonly #clearing = new SerialQueue();
  #isClean = true;

  constructor(profileDir: string, pages: () => Pages) {
    this.#file = join(profileDir, 'sign-in-sites.txt');
    this.#pages = pages;
  }

  note(url: string): void {
    const { origin } = new URL(url);
    if (!/^https?:/.test(origin) || this.#origins().includes(origin)) return;
    try {
      appendFileSync(this.#file, `${origin}\n`, { mode: 0o600 });
    } catch {
      // The site's cookies are cleared without its name.
    }
  }

  /** Signs the former user out of the sites. If the window is closed, that waits until `clean`. Never rejects. */
  async forget(): Promise<void> {
    this.#isClean = false;
    await this.clean().catch(() => undefined);
  }

  /** Call before a sign-in page opens, so that it doesn't know the former user. */
  clean(): Promise<void> {
    return this.#clearing.run(async () => {
      if (this.#isClean) return;
      // Set first, because the next user may sign out meanwhile.
      this.#isClean = true;
      try {
        await this.#pages().clearSites(this.#origins());
      } catch (error) {
        this.#isClean = false;
        throw error;
      }
    });
  }

  #origins(): string[] {
    try {
      return readFileSync(this.#file, 'utf8').split('\n').filter(Boolean);
    } catch {
      return [];
    }
  }
}
