const { compare } = new Intl.Collator('zh-CN', { numeric: true });

/** The order in which people expect names: "report 9" before "report 10". */
export function compareNames(a: string, b: string): number {
  return a === b ? 0 : compare(a, b) || (a < b ? -1 : 1);
}

/** Keeps the first of many items in order, without ever holding or ordering them all. */
export class FirstInOrder<T> {
  readonly #count: number;
  readonly #compare: (a: T, b: T) => number;
  #kept: T[] = [];
  /** Whatever comes after it is out. */
  #last: T | undefined;
  #seen = 0;

  constructor(count: number, compareItems: (a: T, b: T) => number) {
    this.#count = count;
    this.#compare = compareItems;
  }

  /** Whether some were left out. */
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
