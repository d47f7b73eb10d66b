import { randomUUID } from 'node:crypto';
import { lstat, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '#core/base';
import type { FolderRules } from '#core/workspaces';
import type { NamedPath } from '#shared/bridge/files';
import { twoDigits } from '#shared/lib/format-time';

const RETENTION_MS = 7 * 24 * 3600 * 1000;
const PASTED_NAME = /^截图-\d{8}-\d{6}-[\da-f]{4}\.png$/;

/** Stores images pasted from the clipboard as files for a week, or for as long as a draft needs them. */
export class PastedImages {
  readonly dir: string;
  readonly #folders: FolderRules;

  constructor(dir: string, folders: FolderRules) {
    this.dir = dir;
    this.#folders = folders;
  }

  async save(png: Buffer): Promise<NamedPath> {
    const now = new Date();
    const day = [now.getFullYear(), twoDigits(now.getMonth() + 1), twoDigits(now.getDate())].join('');
    const time = [now.getHours(), now.getMinutes(), now.getSeconds()].map(twoDigits).join('');
    const name = `截图-${day}-${time}-${randomUUID().slice(0, 4)}.png`;
    const path = join(this.dir, name);
    await writeFileAtomic(path, png);
    return { name, path };
  }

  /** Ignores paths that are not pasted images. */
  async deletePasted(path: unknown): Promise<void> {
    if (typeof path !== 'string') return;
    const { path: rules } = this.#folders;
    const isOurs = PASTED_NAME.test(rules.basename(path)) && this.#folders.same(rules.dirname(path), this.dir);
    if (isOurs && (await lstat(path).catch(() => undefined))?.isFile()) await rm(path, { force: true });
  }

  /** Deletes files older than a week, unless the user may still send them. Failed deletions are retried by the next sweep. */
  async sweepPastedAttachments(isUnsent: (name: string) => Promise<boolean>): Promise<void> {
    const entries = await readdir(this.dir, { withFileTypes: true }).catch(() => []);
    for (const entry of entries.filter((found) => found.isFile())) {
      const path = join(this.dir, entry.name);
      const stats = await lstat(path).catch(() => undefined);
      if (!stats || Date.now() - stats.mtimeMs <= RETENTION_MS) continue;
      if (await isUnsent(entry.name).catch(() => true)) continue;
      await rm(path, { force: true }).catch(() => undefined);
    }
  }
}
