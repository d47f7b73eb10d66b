/*
 * Holds one JSON value in memory and saves it to a file. Callers change `value` in place and then
 * ask for a save; the pending timer doubles as the mark that there is something to write.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { parseJson } from '#shared/lib/json';

const SAVE_DELAY_MS = 1000;

/** A JSON value that survives restarts of the cloud. */
export class Stored<T> {
  readonly value: T;
  readonly #path: string;
  #timer: NodeJS.Timeout | undefined;

  constructor(path: string, initial: T) {
    this.#path = path;
    this.value = (existsSync(path) && (parseJson(readFileSync(path, 'utf8')) as T | undefined)) || initial;
  }

  saveSoon(): void {
    this.#timer ??= setTimeout(() => this.flush(), SAVE_DELAY_MS).unref();
  }

  saveNow(): void {
    // Arms the timer first, since flush() returns early without one.
    this.saveSoon();
    this.flush();
  }

  flush(): void {
    if (!this.#timer) return;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    try {
      // The rename replaces the file in one step, so a crash during the write can't leave half a
      // value at the path.
      writeFileSync(`${this.#path}.tmp`, JSON.stringify(this.value));
      renameSync(`${this.#path}.tmp`, this.#path);
    } catch (error) {
      console.error(error);
    }
  }
}
