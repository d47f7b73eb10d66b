const { compare } = new Intl.Collator('zh-CN', { numeric: true });

/** Natural order: "report 9" before "report 10". */
export function compareNames(a: string, b: string): number {
  return a === b ? 0 : compare(a, b) || (a < b ? -1 : 1);
}

/** Keeps the first `count` items in sort order without storing or sorting all of them. */
export class FirstInOrder<T> {
  readonly #count: number;
  readonly #compare: (a: T, b: T) => number;
  #kept: T[] = [];
  /** Cutoff: items that sort after it are discarded. */
  #last: T | undefined;
  #seen = 0;

  constructor(count: number, compareItems: (a: T, b: T) => number) {
    this.#count = count;
    this.#compare = compareItems;
  }

  /** Whether any items were discarded. */
  get hasMore(): boolean {
    return this.#seen > this.#count;
  }

  add(item: T): void {
    this.#seen += 1;
    if (this.#last !== undefined && this.#compare(item, this.#last) >= 0) return;
    this.#kept.push(item);
    if (this.#kept.length < this.#count * 2) return;
    this.#kept = this.take();
    this.#last = this.#kept.at(-1);
  }

  take(): T[] {
    return this.#kept.sort(this.#compare).slice(0, this.#count);
  }
}
