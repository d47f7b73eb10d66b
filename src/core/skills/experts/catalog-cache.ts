import { join } from 'node:path';
import { StateFile, type UserScope, formatError } from '#core/base';
import { singleFlight } from '#shared/lib/async';
import { itemsOf } from '#shared/lib/fields';
import type { SkillLog } from '../folders.ts';
import type { Gallery } from '../gallery/client.ts';
import { type ExpertCatalogEntry, dedupeExpertEntries, queryExpertCatalog } from './catalog.ts';

const FORMAT = {
  initial: (): ExpertCatalogEntry[] => [],
  parse: (json: unknown) =>
    Array.isArray(json)
      ? (itemsOf(json).filter(({ id }) => typeof id === 'string') as unknown as ExpertCatalogEntry[])
      : undefined,
  serialize: (entries: ExpertCatalogEntry[]) => JSON.stringify(entries),
};

/** One user's expert catalog. The last good one is kept on disk for when the gallery fails. */
export class ExpertCatalog {
  readonly #gallery: Gallery;
  readonly #user: UserScope;
  readonly #log: SkillLog;
  readonly #file: StateFile<ExpertCatalogEntry[]>;

  constructor(gallery: Gallery, user: UserScope, log: SkillLog) {
    this.#gallery = gallery;
    this.#user = user;
    this.#log = log;
    this.#file = new StateFile(join(user.root, 'expert-catalog.json'), FORMAT, {
      log,
      writeFailure: '[expert-repo] 专家目录缓存写入失败',
    });
  }

  /** Rejects only if the gallery fails and nothing is cached. */
  readonly list = singleFlight(async (): Promise<ExpertCatalogEntry[]> => {
    try {
      const { entries, isPartial } = await this.#query(false);
      // The window forgets the experts that a list lacks, so a page that failed or is empty keeps its cached entries.
      if (isPartial || entries.length === 0) return dedupeExpertEntries([...entries, ...(await this.cached())]);
      await this.#save(entries);
      return entries;
    } catch (error) {
      const cached = await this.cached();
      if (cached.length === 0) throw error;
      this.#log.warn(`[expert-repo] 云端专家目录拉取失败，使用缓存: ${formatError(error)}`);
      return cached;
    }
  });

  /** Always asks the gallery first, because a pack's address may carry a grant that expires. */
  async find(id: string): Promise<ExpertCatalogEntry | undefined> {
    const listed = (await this.list()).find((entry) => entry.id === id);
    if (listed) return listed;
    // The expert pages can be scrolled further than the first items of each column.
    const { entries, isPartial } = await this.#query(true);
    const found = entries.find((entry) => entry.id === id);
    if (!found && isPartial) throw new Error('专家目录未能完整获取');
    return found;
  }

  async #query(wholeColumns: boolean) {
    let isPartial = false;
    const onWarn = (text: string) => {
      isPartial = true;
      this.#log.warn(`[expert-repo] ${text}`);
    };
    const entries = await queryExpertCatalog(this.#gallery, { onWarn, wholeColumns });
    return { entries, isPartial };
  }

  /** The last good catalog, or an empty list. */
  cached(): Promise<ExpertCatalogEntry[]> {
    return this.#file.read().catch(() => []);
  }

  async #save(entries: ExpertCatalogEntry[]): Promise<void> {
    if (this.#user.signal.aborted) return;
    // The failure is logged, and the catalog is only a cache.
    await this.#file.change(() => entries).catch(() => undefined);
  }
}
