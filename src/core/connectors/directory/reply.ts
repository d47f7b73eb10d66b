import type { ConnectorDirectoryEntry, ConnectorDirectoryResult } from '#shared/connectors/connectors';
import { MAX_TITLE_LENGTH, displayText, remoteConnectorIcon } from '#shared/connectors/directory';
import { connectorIsPublic, connectorPackUrl } from '#shared/connectors/ids';
import { type Fields, fieldsOf, idOf, itemsOf, orderOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { CONNECTOR_PAGE_TYPE, DATA_NO_CHANGE } from '#shared/skills/gallery';
import { refuse } from '../errors.ts';

export interface DirectorySlice {
  /** A connector in several columns has one entry for each. */
  result: ConnectorDirectoryResult;
  next?: string | number;
  /** The number of pages in the gallery, and in this slice. */
  total?: number;
  pageCount?: number;
}

export function parseConnectorDirectoryResponse(reply: unknown): DirectorySlice {
  const { code, contents, paginationRsp } = fieldsOf(reply);
  if (code === DATA_NO_CHANGE) return { result: { kind: 'no-change' } };
  const total = countOf(fieldsOf(paginationRsp).total) ?? undefined;
  // An error that arrives with HTTP 200 must not replace the directory with an empty one.
  if (!Array.isArray(contents) && total !== 0) refuse('连接器目录接口返回了无法识别的内容');
  const { pages, columns } = contentsOf(reply);
  const entries = columns.flatMap((column) => itemsOf(column.contents).flatMap((item) => entryOf(column, item) ?? []));
  const { next } = fieldsOf(paginationRsp);
  return {
    result: { kind: 'success', directory: { entries } },
    next: typeof next === 'number' ? next : textOf(next),
    total,
    pageCount: pages.length,
  };
}

/** Describes a request and its reply for the log. It holds no address, text or opaque cursor. */
export function summarizeConnectorDirectoryResponse(request: unknown, reply: unknown) {
  const { start, limit } = fieldsOf(fieldsOf(request).pagination);
  const { contents, paginationRsp } = fieldsOf(reply);
  const { next, total, recordTotal } = fieldsOf(paginationRsp);
  const { pages, matchingPages, columns } = contentsOf(reply);
  const items = columns.flatMap((column) => itemsOf(column.contents));
  const ids = items.flatMap((item) => localIdOf(item) ?? []);
  const count = (has: (params: Fields) => unknown) => items.map(paramsOf).filter(has).length;
  return {
    request: { start: cursorOf(start), limit: countOf(limit) },
    response: {
      contentsShape: shapeOf(contents),
      groups: Array.isArray(contents) ? contents.length : 0,
      pages: pages.length,
      matchingPages: matchingPages.length,
      columns: columns.length,
      cards: items.length,
      localIds: [...new Set(ids)].sort(),
      unmatchedNames: items.length - ids.length,
      pagination: { next: cursorOf(next), total: countOf(total), recordTotal: countOf(recordTotal) },
      columnHasMore: columns.some((column) => column.hasMore === true || !!fieldsOf(column.paginationRsp).next),
      fields: {
        titles: items.filter(({ title }) => displayText(title, MAX_TITLE_LENGTH)).length,
        functionDescription: count((params) => displayText(params.functionDescription)),
        legacyFunctionDesc: count((params) => displayText(params.functionDesc)),
        icons: count((params) => remoteConnectorIcon(params.icon)),
        quickPrompts: count((params) => promptsOf(params).length),
      },
    },
  };
}

function contentsOf(reply: unknown) {
  const pages = itemsOf(fieldsOf(reply).contents).flatMap((group) => itemsOf(group.pages));
  const matchingPages = pages.filter(({ pageType }) => pageType === CONNECTOR_PAGE_TYPE);
  return { pages, matchingPages, columns: matchingPages.flatMap((page) => itemsOf(page.columns)) };
}

function entryOf(column: Fields, item: Fields): ConnectorDirectoryEntry | undefined {
  const id = localIdOf(item);
  if (!id) return undefined;
  const params = paramsOf(item);
  const order = orderOf(item.order);
  const examples = promptsOf(params);
  const [categoryId = '', name = ''] = [idOf(column.columnId), column.columnName].map((text) => displayText(text, 128));
  return {
    id,
    order,
    categories: [{ id: categoryId, name, order: orderOf(column.order), contentOrder: order }],
    packUrl: connectorPackUrl(params.packUrl),
    contentId: displayText(idOf(item.contentId), 32),
    title: displayText(item.title, MAX_TITLE_LENGTH),
    description: displayText(params.functionDescription) ?? displayText(params.functionDesc),
    icon: remoteConnectorIcon(params.icon),
    examples: examples.length > 0 ? examples : undefined,
  };
}

function paramsOf({ contentExtendParam: params }: Fields): Fields {
  return fieldsOf(typeof params === 'string' ? parseJson(params) : params);
}

function localIdOf(item: Fields): string | undefined {
  const id = textOf(paramsOf(item).name)?.toLowerCase();
  return id && connectorIsPublic(id) ? id : undefined;
}

function promptsOf({ quickPrompts }: Fields): string[] {
  return itemsOf(quickPrompts).flatMap(({ zh }) => displayText(zh) ?? []);
}

function countOf(value: unknown): number | null {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0 ? value : null;
}

function cursorOf(value: unknown): string | null {
  if (value === undefined || value === null) return null;
  return typeof value === 'string' && /^\d{1,16}$/.test(value) ? value : '<opaque-or-invalid>';
}

function shapeOf(value: unknown): string {
  if (value === undefined) return 'missing';
  if (value === null) return 'null';
  return Array.isArray(value) ? 'array' : typeof value;
}
