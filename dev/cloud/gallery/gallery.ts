/*
 * Answers catalog queries and passes requests for other paths on to the pack host. A page query
 * returns the start of each column, and a column query returns a further range of one column. The
 * columns are built anew for each successful query, which also publishes the packs they list.
 * Faults and the dialect are read from the control object on each request, so a change takes
 * effect at once.
 */
import { fieldsOf, type Fields } from '#shared/lib/fields';
import { API_PREFIX, CHIPS_PAGE_TYPE, DATA_NO_CHANGE } from '#shared/skills/gallery';
import { authenticate } from '../authenticate.ts';
import type { ConnectorControl } from '../connectors/control.ts';
import { type CloudModule, readJson, requestUrl, sendJson } from '../http.ts';
import { defineService, type ServiceDeps } from '../service.ts';
import type { GalleryControl } from './control.ts';
import { PackHost } from './pack-host.ts';
import type { GalleryColumn, GalleryItem, GalleryPage, PageContext } from './page.ts';
import { PAGES } from './pages.ts';

export const GALLERY_PATHS = { page: `${API_PREFIX}/agent/user/query`, column: `${API_PREFIX}/agent/column/query` };

/** How many items of each column a page carries. */
const FIRST_ITEMS = 20;

/**
 * The catalogs of skills, quick actions and experts, and the host of their packs. The alternate dialect sends columns
 * out of order, leaves out what isn't needed and doesn't say whether a column goes on.
 */
export const galleryService = defineService({
  control: (): { gallery: GalleryControl } => ({ gallery: { extraSkills: 0, versions: {}, packFaults: {} } }),
  addresses: ({ https }) => ({ market: https }),
  create: createGallery,
});

function createGallery({
  tickets,
  control,
}: ServiceDeps<{ gallery: GalleryControl }> & { control: { connectors: ConnectorControl } }): CloudModule {
  // Passed as a function, so that the host sees the current object even if it is replaced.
  const packs = new PackHost(() => control.gallery);
  return {
    async handle(request, response) {
      const { pathname } = requestUrl(request);
      if (!Object.values(GALLERY_PATHS).includes(pathname)) return packs.handle(request, response);
      const isPageQuery = pathname === GALLERY_PATHS.page;
      const body = await readJson(request);
      // A page query nests the type in its parameters, while a column query has it at the top
      // level.
      const { pageType } = isPageQuery ? fieldsOf(body.contentQueryParam) : body;
      const page = PAGES.find((candidate) => candidate.pageType === pageType);
      const { gallery } = control;

      // The order matters: an outage hits even callers without credentials, while the later faults
      // need valid credentials and, except for "not-found", a known page.
      if (gallery.fault === 'down') {
        response.destroy();
      } else if (!authenticate(request, tickets)) {
        sendJson(response, 401, { code: 'INVALID_CREDENTIAL' });
      } else if (!page || gallery.fault === 'not-found') {
        sendJson(response, 404, { code: 'NOT_FOUND' });
      } else if (gallery.fault === 'no-change') {
        sendJson(response, 200, { code: DATA_NO_CHANGE });
      } else if (gallery.fault === 'invalid-json-once') {
        // Clearing the fault makes the next query succeed. A query that was refused above doesn't
        // use it up.
        delete gallery.fault;
        sendJson(response, 200, '{"contents": [');
      } else {
        const origin = `https://${request.headers.host}`;
        const publish: PageContext['publish'] = (id, filesOf) => packs.publish(origin, id, filesOf);
        const { versions: connectorReleases } = control.connectors;
        const columns = page.columns({ origin, control: gallery, connectorReleases, publish });
        if (control.dialect === 'alternate') {
          // Only the contents are kept, which drops the total and the hint whether more follows.
          const { contents } = columnReply(columns, body);
          sendJson(response, 200, isPageQuery ? alternatePageReply(page, columns) : { contents });
        } else sendJson(response, 200, isPageQuery ? pageReply(page, columns) : columnReply(columns, body));
      }
      return true;
    },
  };
}

function pageReply({ pageType, pageName }: GalleryPage, columns: GalleryColumn[]): object {
  const page = { pageId: `page-${pageType}`, pageName, pageType, version: 1, columns: columns.map(firstItems) };
  return { contents: [{ pages: [page] }], paginationRsp: { next: 1, total: 1, recordTotal: 1 } };
}

function alternatePageReply({ pageType }: GalleryPage, columns: GalleryColumn[]): object {
  // Order numbers are assigned before the reversal, so the right sequence can be restored from
  // them.
  const first = columns.map(firstItems);
  // Quick actions are shown as they arrive.
  const sent = pageType === CHIPS_PAGE_TYPE ? first : first.toReversed();
  return { contents: [{ pages: [{ columns: sent, pageType, pageId: `page-${pageType}` }] }] };
}

/**
 * Used as a callback of map, which supplies the index, and applied to subcolumns in the same way.
 * Columns are numbered from 1, separately on each level.
 */
function firstItems({ contents, subColumns, ...column }: GalleryColumn, index: number): object {
  return {
    ...column,
    order: index + 1,
    subColumns: subColumns?.map(firstItems),
    contents: slice(contents, 0, FIRST_ITEMS),
  };
}

/**
 * Searches columns and their direct subcolumns, and an unknown id gives an empty range with a
 * total of 0. Start and limit must both be numeric. With 25 items, a start of 20 and a limit of
 * 20, five items are returned, next is 25 and nothing more follows.
 */
function columnReply(columns: GalleryColumn[], { columnId, paginationReq }: Fields) {
  const all = columns.flatMap((column) => [column, ...(column.subColumns ?? [])]);
  const items = all.find((column) => column.columnId === columnId)?.contents ?? [];
  const start = Number(fieldsOf(paginationReq).start);
  const contents = slice(items, start, Number(fieldsOf(paginationReq).limit));
  const next = start + contents.length;
  return {
    contents,
    paginationRsp: { next, total: items.length, recordTotal: items.length },
    hasMore: next < items.length,
  };
}

/**
 * An item's order counts from 0 over the whole column, so ranges fetched separately fit together:
 * the first item of a range that starts at 20 gets 20.
 */
function slice(items: GalleryItem[], start: number, limit: number): object[] {
  return items.slice(start, start + limit).map((item, index) => ({ ...item, installed: false, order: start + index }));
}
