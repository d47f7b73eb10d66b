import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { parseJson } from '#shared/lib/json';
import { renameWhenFree } from './rename.ts';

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
    mkdirSync(dirname(this.#path), { recursive: true });
    writeFileSync(`${this.#path}.tmp`, JSON.stringify({ ...this.read(), ...changes }, null, 2));
    renameWhenFree(`${this.#path}.tmp`, this.#path);
  }
}
