import type { ServiceContext } from '../context.ts';
import { matchFirstHttpUrl } from '../output.ts';

/** Opens the first address that a tool prints, once for all of its streams. */
export class UrlWatcher {
  readonly #context: ServiceContext;
  #hasOpened = false;

  constructor(context: ServiceContext) {
    this.#context = context;
  }

  /** Returns the chunk callback for one stream. */
  watch(find: (text: string) => string | undefined = matchFirstHttpUrl): (chunk: string) => void {
    let text = '';
    return (chunk) => {
      if (this.#hasOpened) return;
      text += chunk;
      this.open(find(text));
    };
  }

  open(url: string | undefined): void {
    if (!url || this.#hasOpened) return;
    this.#hasOpened = true;
    this.#context.options.urlOpener(url);
  }
}
