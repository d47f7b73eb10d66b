import { randomUUID } from 'node:crypto';
import { lstat, readdir, rm, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomic } from '#core/base';
import type { FrameworkService } from '#core/frameworks';
import type { FolderRules } from '#core/workspaces';
import type { NamedPath } from '#shared/bridge/files';
import { pastedPicturesIn } from '#shared/chat/titles';
import { twoDigits } from '#shared/lib/format-time';

const RETENTION_MS = 7 * 24 * 3600 * 1000;
const PASTED_NAME = /^截图-\d{8}-\d{6}-[\da-f]{4}\.png$/;

/** Stores images pasted from the clipboard as files, for as long as a message or a draft has them. */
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

  /**
   * Deletes the images that have been there for a week, unless `findNamed` returns their names or rejects. It has much to
   * read, so those that stay count as new, and are looked for again in a week.
   */
  async sweepPastedAttachments(findNamed: () => Promise<ReadonlySet<string>>): Promise<void> {
    const names = (await readdir(this.dir).catch(() => [])).filter((name) => PASTED_NAME.test(name));
    const old = new Set<string>();
    for (const name of names) {
      const stats = await lstat(join(this.dir, name)).catch(() => undefined);
      if (stats && Date.now() - stats.mtimeMs > RETENTION_MS) old.add(name);
    }
    if (old.size === 0) return;
    const named = await findNamed().catch(() => new Set(names));
    const now = new Date();
    for (const name of names) {
      const path = join(this.dir, name);
      if (named.has(name)) await utimes(path, now, now).catch(() => undefined);
      else if (old.has(name)) await rm(path, { force: true }).catch(() => undefined);
    }
  }
}

/** Returns the names of the pasted images in all questions. Rejects if it can't read one, which may have any of them. */
export async function imagesInQuestions(
  frameworks: Pick<FrameworkService, 'readConversationListing' | 'readStoredMessages' | 'topics'>,
  signal: AbortSignal,
): Promise<string[]> {
  const { conversations, readEnvironments } = await frameworks.readConversationListing();
  if (readEnvironments.length < 2) throw new Error('Not all conversations are listed');
  const names: string[] = [];
  for (const { id } of conversations) {
    await frameworks.topics.loadMissedTurns(id);
    const messages = await frameworks.readStoredMessages(id, { strict: true, largePages: true, teamTimeline: true });
    signal.throwIfAborted();
    const questions = messages.filter(({ role }) => role === 'user');
    names.push(...pastedPicturesIn(JSON.stringify(questions)));
  }
  return names;
}
