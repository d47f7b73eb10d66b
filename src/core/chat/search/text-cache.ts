import type { SearchTextEntry } from './hits.ts';

export const SEARCH_TEXT_CACHE_MAX_CONVERSATIONS = 20_000;
const SEARCH_TEXT_CACHE_MAX_CHARS = 32_000_000;

/** The searchable text of the most recently used conversations. */
export function createSearchTextCache(
  maxConversations = SEARCH_TEXT_CACHE_MAX_CONVERSATIONS,
  maxChars = SEARCH_TEXT_CACHE_MAX_CHARS,
) {
  /** Least recently used first. */
  const cached = new Map<string, { stamp: string; entries: SearchTextEntry[]; chars: number }>();
  let totalChars = 0;

  function remove(id: string): void {
    totalChars -= cached.get(id)?.chars ?? 0;
    cached.delete(id);
  }

  return {
    has: (id: string): boolean => cached.has(id),
    get(id: string, stamp: string): SearchTextEntry[] | undefined {
      const item = cached.get(id);
      if (item?.stamp !== stamp) return undefined;
      cached.delete(id);
      cached.set(id, item);
      return item.entries;
    },
    put(id: string, stamp: string, entries: SearchTextEntry[]): void {
      remove(id);
      const chars = entries.reduce((sum, { text }) => sum + text.length, 0);
      cached.set(id, { stamp, entries, chars });
      totalChars += chars;
      for (const oldest of cached.keys()) {
        if (oldest === id || (cached.size <= maxConversations && totalChars <= maxChars)) break;
        remove(oldest);
      }
    },
    clear(): void {
      cached.clear();
      totalChars = 0;
    },
  };
}
