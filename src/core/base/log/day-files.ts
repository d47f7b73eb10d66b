import { closeSync, fstatSync, mkdirSync, openSync, renameSync, writeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { logDayKey } from './times.ts';

const MAX_BYTES = 10 * 1024 * 1024;
const MAX_OPEN_FILES = 16;

interface OpenFile {
  handle: number;
  size: number;
}

/**
 * Appends text to files in the current day's folder. Writes are synchronous so that the last lines
 * before a crash aren't lost. Files stay open because opening one per line is slow on Windows.
 */
export class DayFiles {
  readonly #root: string;
  readonly #onNewDay: (now: Date) => void;
  #day = '';
  readonly #open = new Map<string, OpenFile>();

  constructor(root: string, onNewDay: (now: Date) => void) {
    this.#root = root;
    this.#onNewDay = onNewDay;
  }

  append(now: Date, name: string, text: string): void {
    const day = logDayKey(now);
    if (day !== this.#day) {
      this.close();
      this.#day = day;
      this.#onNewDay(now);
    }
    const bytes = Buffer.from(text).subarray(0, MAX_BYTES);
    let file = this.#file(name);
    if (file.size > 0 && file.size + bytes.length > MAX_BYTES) {
      this.#closeFile(name, file);
      moveToOld(this.path(name));
      file = this.#file(name);
    }
    writeSync(file.handle, bytes);
    file.size += bytes.length;
  }

  path(name: string): string {
    return join(this.#root, this.#day, name);
  }

  /** Files are reopened on the next write. */
  close(): void {
    for (const [name, file] of this.#open) this.#closeFile(name, file);
  }

  #file(name: string): OpenFile {
    const open = this.#open.get(name);
    if (open) return open;
    const [oldest] = this.#open;
    if (oldest && this.#open.size >= MAX_OPEN_FILES) this.#closeFile(...oldest);
    const path = this.path(name);
    mkdirSync(dirname(path), { recursive: true });
    const handle = openSync(path, 'a', 0o600);
    const file = { handle, size: fstatSync(handle).size };
    this.#open.set(name, file);
    return file;
  }

  #closeFile(name: string, file: OpenFile): void {
    this.#open.delete(name);
    closeSync(file.handle);
  }
}

/** "main.log" replaces "main.old.log". On Windows that fails while a program reads either, and the file grows on. */
function moveToOld(path: string): void {
  try {
    renameSync(path, path.replace(/(\.[^./\\]*)?$/, '.old$1'));
  } catch {
    // The next line tries it again.
  }
}
