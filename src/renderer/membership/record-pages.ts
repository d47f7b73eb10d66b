import type { OrderRecordsPage } from '#shared/account/billing';

/**
 * Joins consecutive pages, newest first. Records that were added between two requests push older ones onto the next
 * page, where they would appear a second time, like a second charge.
 */
export function joinRecordPages(pages: readonly OrderRecordsPage[]): OrderRecordsPage['records'] {
  return pages.flatMap(({ records, total }, index) => {
    const previous = pages[index - 1];
    const added = previous ? Math.max(0, total - previous.total) : 0;
    const isRepeated =
      added > 0 && JSON.stringify(previous?.records.slice(-added)) === JSON.stringify(records.slice(0, added));
    return isRepeated ? records.slice(added) : records;
  });
}
