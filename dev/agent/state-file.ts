import { existsSync, readFileSync } from 'node:fs';
import { parseJson } from '#shared/lib/json';
import { replaceFile } from './rename.ts';

/** A small JSON state file. A missing or corrupt file reads as the defaults. */
export class StateFile<T extends object> {
  readonly #path: string;
  readonly #defaults: T;

  constructor(path: string, defaults: T) {
    this.#path = path;
    this.#defaults = defaults;
  }

  read(): T {
    if (!existsSync(this.#path)) return this.#defaults;
    return { ...this.#defaults, ...(parseJson(readFileSync(this.#path, 'utf8')) as T | undefined) };
  }

  write(changes: Partial<T>): void {
    replaceFile(this.#path, JSON.stringify({ ...this.read(), ...changes }, null, 2));
  }
}
