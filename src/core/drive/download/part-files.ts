import { randomBytes } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';

/** The same for all downloads of this run of the application. */
const RUN = randomBytes(4).toString('hex');
/** Leaves room for the rest in the 255 bytes that a file system allows. */
const MAX_NAME = 60;
const PART_FILE = /^\..+\.part-([\da-f]+)-[\da-f]+$/;

/** Names the files that downloads are written to, and removes those of a run that was killed. */
export class PartFiles {
  readonly #swept = new Set<string>();

  nameFor(fileName: string): string {
    return `.${fileName.slice(0, MAX_NAME)}.part-${RUN}-${randomBytes(8).toString('hex')}`;
  }

  /** Looks at each folder once. A file that can't be removed is left to the next run. */
  async sweep(folder: string): Promise<void> {
    if (this.#swept.has(folder)) return;
    this.#swept.add(folder);
    const names = (await readdir(folder)).filter((name) => (PART_FILE.exec(name)?.[1] ?? RUN) !== RUN);
    await Promise.allSettled(names.map((name) => rm(join(folder, name))));
  }
}
