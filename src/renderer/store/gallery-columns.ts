import { mapLimited } from '#shared/lib/async';
import type { GalleryColumn, GalleryPage, GallerySlice, MarketColumnQuery } from '#shared/skills/market';

const SLICE_SIZE = 100;
const MAX_SLICES = 50;
const COLUMNS_AT_ONCE = 3;
/** In characters. The page's storage holds 5 million, for everything. */
const STORED_LENGTH = 800_000;

type QueryColumn<Item> = (query: MarketColumnQuery) => Promise<GallerySlice<Item>>;

/** Keeps the first item of each id. */
export function dedupeMarketItems<Item extends { id: string }>(items: readonly Item[]): Item[] {
  const seen = new Set<string>();
  return items.filter(({ id }) => !seen.has(id) && seen.add(id));
}

/**
 * Adds the rest of each column, so that a search covers everything. A column that can't be read to its end also keeps
 * the items that are `known` from an earlier page, and `error` says why.
 */
export async function completeColumns<Item extends { id: string }>(
  page: GalleryPage<Item>,
  queryColumn: QueryColumn<Item>,
  known: readonly GalleryColumn<Item>[] = [],
): Promise<{ page: GalleryPage<Item>; error?: unknown }> {
  const errors: unknown[] = [];
  const columns = await mapLimited(page.columns, COLUMNS_AT_ONCE, async (column) => {
    const rest = await readColumn(page.pageId, column.columnId, queryColumn);
    const earlier = known.find(({ columnId }) => columnId === column.columnId);
    if (rest.error) errors.push(rest.error);
    const kept = rest.error ? (earlier?.contents ?? []) : [];
    return { ...column, contents: dedupeMarketItems([...column.contents, ...rest.items, ...kept]) };
  });
  return { page: { ...page, columns }, error: errors[0] };
}

/** Returns the leading items of each column, as many as may be stored. */
export function storableColumns<Item>(columns: GalleryColumn<Item>[]): GalleryColumn<Item>[] {
  const share = STORED_LENGTH / JSON.stringify(columns).length;
  if (share >= 1) return columns;
  return columns.map((column) => {
    const { contents } = column;
    return { ...column, contents: contents.slice(0, Math.ceil(contents.length * share)) };
  });
}

async function readColumn<Item extends { id: string }>(
  pageId: string,
  columnId: string,
  queryColumn: QueryColumn<Item>,
): Promise<{ items: Item[]; error?: unknown }> {
  const items = new Map<string, Item>();
  try {
    for (let count = 0, start = 0; count < MAX_SLICES; count++) {
      const { contents, hasMore } = await queryColumn({ pageId, columnId, start, limit: SLICE_SIZE });
      const known = items.size;
      for (const item of contents) items.set(item.id, item);
      // A gallery that repeats a slice would otherwise be read up to the limit.
      if (!hasMore || items.size === known) break;
      start += contents.length;
    }
    return { items: [...items.values()] };
  } catch (error) {
    return { items: [...items.values()], error };
  }
}
