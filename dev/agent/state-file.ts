import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** A small record on disk; a damaged one counts as new. */
export class StateFile<T extends object> {
  readonly #path: string;
  readonly #fresh: T;

  constructor(path: string, fresh: T) {
    this.#path = path;
    this.#fresh = fresh;
  }

  read(): T {
    if (!existsSync(this.#path)) return this.#fresh;
    try {
      return { ...this.#fresh, ...(JSON.parse(readFileSync(this.#path, 'utf8')) as T) };
    } catch {
      return this.#fresh;
    }
  }

  write(changes: Partial<T>): void {
    mkdirSync(dirname(this.#path), { recursive: true });
    writeFileSync(`${this.#path}.tmp`, JSON.stringify({ ...this.read(), ...changes }, null, 2));
    renameSync(`${this.#path}.tmp`, this.#path);
  }
}
