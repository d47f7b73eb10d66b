import type { ServiceContext } from '../context.ts';
import { matchFirstHttpUrl } from '../output.ts';

/** How long a tool must be silent before its unfinished line counts as whole. */
const SILENCE_MS = 300;

/** Opens the first address that a tool prints, once for all of its streams. */
export class UrlWatcher {
  readonly #context: ServiceContext;
  #hasOpened = false;

  constructor(context: ServiceContext) {
    this.#context = context;
  }

  /** Returns the chunk callback for one stream. An address may arrive in pieces. */
  watch(find: (text: string) => string | undefined = matchFirstHttpUrl): (chunk: string) => void {
    let text = '';
    let silence: NodeJS.Timeout | undefined;
    return (chunk) => {
      clearTimeout(silence);
      if (this.#hasOpened) return;
      text += chunk;
      this.open(find(text.slice(0, text.lastIndexOf('\n') + 1)));
      silence = setTimeout(() => this.open(find(text)), SILENCE_MS);
    };
  }

  open(url: string | undefined): void {
    if (!url || this.#hasOpened) return;
    this.#hasOpened = true;
    this.#context.options.urlOpener(url);
  }
}
