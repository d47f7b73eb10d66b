const BATCH_MS = 100;
/** V8 allocates a string of more than 128 KB separately, which makes masking and writing it several times slower. */
const MAX_LENGTH = 50_000;

/** Collects the lines of a stream, so that they cost one write per file instead of one each. */
export class LineBatch {
  readonly #write: (text: string, conversationId?: string) => void;
  #all = '';
  readonly #byConversation = new Map<string, string>();
  #timer: NodeJS.Timeout | undefined;

  /** `write` gets all lines without an id, and then those of each conversation. It must not throw. */
  constructor(write: (text: string, conversationId?: string) => void) {
    this.#write = write;
  }

  get isEmpty(): boolean {
    return this.#all === '';
  }

  add(entry: string, conversationId?: string): void {
    this.#all += entry;
    if (conversationId) {
      this.#byConversation.set(conversationId, (this.#byConversation.get(conversationId) ?? '') + entry);
    }
    if (this.#all.length > MAX_LENGTH) this.flush();
    else this.#timer ??= setTimeout(() => this.flush(), BATCH_MS);
  }

  flush(): void {
    if (this.isEmpty) return;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#write(this.#all);
    for (const [conversationId, text] of this.#byConversation) this.#write(text, conversationId);
    this.#all = '';
    this.#byConversation.clear();
  }
}
