import { join } from 'node:path';
import type { Log } from '#core/base';
import type { LocalTurnDeletions } from '#shared/chat/turn-deletion';
import { textsOf } from '#shared/lib/fields';
import { StoredMap } from './stored-map.ts';

/** The turns of local conversations that were deleted on another device. The agent's history still has them. */
export class SyncTopicTombstone {
  readonly #topics: StoredMap<LocalTurnDeletions>;
  #stamp = 0;

  constructor(userRoot: string, log: Pick<Log, 'warn'>) {
    this.#topics = new StoredMap(join(userRoot, 'sync-topic-tombstones.json'), log);
  }

  load(): Promise<void> {
    return this.#topics.load((stored) => ({
      deletedInteractionIds: textsOf(stored.deletedInteractionIds),
      deletedQueryTexts: textsOf(stored.deletedQueryTexts),
      ...(Array.isArray(stored.remainingQueryTexts) && { remainingQueryTexts: textsOf(stored.remainingQueryTexts) }),
      ...(typeof stored.remainingSyncedAt === 'number' && { remainingSyncedAt: stored.remainingSyncedAt }),
    }));
  }

  deletionsOf(convId: string): LocalTurnDeletions | undefined {
    return this.#topics.get(convId);
  }

  /** Adds the deleted ids and texts. Remaining texts replace the earlier ones. */
  record(convId: string, deletions: LocalTurnDeletions): void {
    const earlier = this.#topics.get(convId) ?? {};
    const both = (field: 'deletedInteractionIds' | 'deletedQueryTexts') => [
      ...(earlier[field] ?? []),
      ...(deletions[field] ?? []),
    ];
    const { remainingQueryTexts, remainingSyncedAt } = deletions.remainingQueryTexts ? deletions : earlier;
    this.#stamp += 1;
    this.#topics.set(convId, {
      deletedInteractionIds: [...new Set(both('deletedInteractionIds'))],
      deletedQueryTexts: both('deletedQueryTexts'),
      remainingQueryTexts,
      remainingSyncedAt,
    });
  }

  clearTopic(convId: string): void {
    if (this.#topics.get(convId)) this.#stamp += 1;
    this.#topics.delete(convId);
  }

  /** Changes whenever a topic's record does. */
  stamp(): number {
    return this.#stamp;
  }

  close(): Promise<void> {
    return this.#topics.close();
  }
}
