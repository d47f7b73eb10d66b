import { anyStringOf, type Fields, fieldsOf, idOf, isFields, itemsOf, orderOf, textOf } from '#shared/lib/fields';
import { parseJson, withinDepth } from '#shared/lib/json';
import type { GalleryPage, GallerySlice, MarketColumnQuery } from '#shared/skills/market';

/** What the gallery's catalogs have in common. */

const MAX_SLICE = 100;
const MAX_SLICES = 20;

type MapItem<Item> = (item: Fields, columnName: string) => Item;

export function firstPage(reply: unknown): Fields {
  return itemsOf(itemsOf(fieldsOf(withinDepth(reply)).contents)[0]?.pages)[0] ?? {};
}

/** Throws `emptyText` if the reply has no page. */
export function mapPage<Item>(reply: unknown, mapItem: MapItem<Item>, emptyText: string): GalleryPage<Item> {
  const page = firstPage(reply);
  const pageId = idOf(page.pageId);
  if (!pageId) throw new Error(emptyText);
  const columns = inOrder(page.columns).map((column) => {
    const columnName = textOf(column.columnName) ?? '';
    return {
      columnId: idOf(column.columnId) ?? '',
      columnName,
      order: orderOf(column.order),
      contents: itemsOf(column.contents).map((item) => mapItem(item, columnName)),
    };
  });
  return { pageId, pageName: anyStringOf(page.pageName) ?? '', columns };
}

/**
 * Without `hasMore` in the reply, a slice has a successor if the reply names the next one or if it is full. The gallery
 * may send fewer items than it was asked for.
 */
export function mapSlice<Item>(reply: unknown, limit: number, mapItem: MapItem<Item>): GallerySlice<Item> {
  const { contents, columnName, hasMore, paginationRsp } = fieldsOf(withinDepth(reply));
  const items = itemsOf(contents).map((item) => mapItem(item, textOf(columnName) ?? ''));
  const hasSuccessor = items.length >= limit || (items.length > 0 && idOf(fieldsOf(paginationRsp).next) !== undefined);
  return { contents: items, hasMore: typeof hasMore === 'boolean' ? hasMore : hasSuccessor };
}

export function pagination({ start, limit }: MarketColumnQuery): { start: number; limit: number } {
  return { start: Math.max(0, Math.floor(start)), limit: Math.min(MAX_SLICE, Math.max(1, Math.floor(limit))) };
}

/**
 * Reads a column from its beginning: it needn't have the order in which the page lists its first items. The number of
 * requests is limited, because a gallery may never report the end.
 */
export async function readColumn<Item>(
  query: (slice: { start: number; limit: number }) => Promise<GallerySlice<Item>>,
): Promise<Item[]> {
  const items: Item[] = [];
  for (let request = 0; request < MAX_SLICES; request += 1) {
    const { contents, hasMore } = await query({ start: items.length, limit: MAX_SLICE });
    items.push(...contents);
    if (!hasMore || contents.length === 0) break;
  }
  return items;
}

export function inOrder(list: unknown): Fields[] {
  return itemsOf(list).toSorted((a, b) => orderOf(a.order) - orderOf(b.order));
}

export function httpUrl(value: unknown): string | undefined {
  const url = textOf(value);
  return url && /^https?:\/\//.test(url) ? url : undefined;
}

/** The gallery sends lists as arrays, as JSON text, or wrapped in an object. */
export function toEntryList(raw: unknown): unknown[] {
  if (Array.isArray(raw)) return raw;
  const text = textOf(raw);
  if (text) {
    const parsed = /^[[{]/.test(text) ? parseJson(text) : undefined;
    return parsed === undefined ? [text] : toEntryList(parsed);
  }
  if (!isFields(raw)) return [];
  const lists = ['list', 'items', 'examples', 'corpus', 'data'].map((key) => toEntryList(raw[key]));
  return lists.find((list) => list.length > 0) ?? [];
}

/** The Chinese texts of a list of translated texts. */
export function readZhList(raw: unknown): string[] {
  return toEntryList(raw).flatMap((entry) => textOf(isFields(entry) ? entry.zh : entry) ?? []);
}

export interface PackSignature {
  /** Base64. */
  signature: string;
  /** The signer's RSA key: Base64 of a DER SubjectPublicKeyInfo. */
  pubKey: string;
}

/** Returns both fields or neither. */
export function extractPackSignature(extendInfo: unknown, signatureKey: string): Partial<PackSignature> {
  const info = fieldsOf(parseJson(textOf(extendInfo) ?? ''));
  const signature = textOf(info[signatureKey]);
  const pubKey = textOf(info.pubKey);
  return signature && pubKey ? { signature, pubKey } : {};
}
