/*
 * Queries the gallery for a whole chips page or one slice of a column, and maps the loosely typed
 * reply. A page reply becomes scenes that hold categories that hold chips, while a column reply is
 * a flat list; both end in the same item mapper. Absent fields are replaced by a fallback or left
 * out, and only a page without an id is an error.
 */
import { anyStringOf, type Fields, fieldsOf, firstText, idOf, itemsOf, textOf } from '#shared/lib/fields';
import {
  CHIPS_PAGE_TYPE,
  COLUMN_QUERY_PATH,
  COLUMN_SORT_TYPE,
  PAGE_QUERY_PATH,
  ZARN_TYPE_FILTER,
} from '#shared/skills/gallery';
import type { ChipsCategory, ChipsItem, ChipsPage, MarketColumnQuery } from '#shared/skills/market';
import type { Gallery } from './client.ts';
import { firstPage, mapSlice, pagination } from './pages.ts';

/**
 * Scenes get a copy of this list, so changing the modes of one can't alter another.
 */
const CHIPS_DEFAULT_SUPPORT_MODES = ['local_win', 'cloud_sandbox'];

/** Unlike the other catalogs, this one takes its filters at the top level of a request. */
export async function queryChipsPage(gallery: Gallery): Promise<ChipsPage> {
  const reply = await gallery.postGalleryJson(PAGE_QUERY_PATH, {
    type: 'PAGE_INFO',
    contentQueryParam: { pageType: CHIPS_PAGE_TYPE },
    customFilterItems: ZARN_TYPE_FILTER,
    terminalInfo: gallery.terminalInfo(),
  });
  return mapChipsPage(reply);
}

export async function queryChipsColumn(gallery: Gallery, query: MarketColumnQuery): Promise<{ chips: ChipsItem[] }> {
  // The clamped limit is kept because `mapSlice` must compare with what was really sent. A limit
  // of 250 goes out as 100, and 100 items then count as a full slice.
  const paginationReq = pagination(query);
  const reply = await gallery.postGalleryJson(COLUMN_QUERY_PATH, {
    columnId: query.columnId,
    pageId: query.pageId,
    pageType: CHIPS_PAGE_TYPE,
    sortType: COLUMN_SORT_TYPE,
    customFilterItems: ZARN_TYPE_FILTER,
    terminalInfo: gallery.terminalInfo(),
    paginationReq,
  });
  return { chips: mapSlice(reply, paginationReq.limit, mapChipsItem).contents };
}

export function mapChipsPage(reply: unknown): ChipsPage {
  const page = firstPage(reply);
  const pageId = idOf(page.pageId);
  if (!pageId) throw new Error('chips 页面数据为空（请检查 agentId/网络）');
  const scenes = itemsOf(page.columns).map((column) => {
    const displayName = firstText(column.columnConfigName);
    return {
      scene: anyStringOf(column.columnIdentifier) ?? anyStringOf(column.columnName) ?? '',
      ...(displayName && { displayName }),
      supportMode: [...CHIPS_DEFAULT_SUPPORT_MODES],
      categories: itemsOf(column.subColumns).map(mapChipsCategory),
    };
  });
  // `||` rather than `??`, because a missing version gives NaN, which must become 1 just as 0
  // does.
  return { pageId, version: Number(idOf(page.version)) || 1, scenes };
}

function mapChipsCategory(column: Fields): ChipsCategory {
  const icon = firstText(column.columnIcon, column.icon);
  return {
    columnId: idOf(column.columnId) ?? '',
    name: textOf(column.columnName) ?? '',
    ...(icon && { icon }),
    chips: itemsOf(column.contents).map(mapChipsItem),
  };
}

/**
 * An item without `chip_name` falls back to its title. Skills without text are dropped: `[{ skill:
 * ' a ' }, { skill: '' }, {}]` gives `['a']`.
 */
export function mapChipsItem(item: Fields): ChipsItem {
  const params = fieldsOf(item.contentExtendParam);
  const contentId = anyStringOf(item.contentId);
  const icon = firstText(params.icon);
  return {
    ...(contentId && { contentId }),
    chipName: anyStringOf(params.chip_name) ?? anyStringOf(item.title) ?? '',
    content: anyStringOf(params.content) ?? '',
    skills: itemsOf(params.skills).flatMap(({ skill }) => textOf(skill) ?? []),
    ...(icon && { icon }),
  };
}
