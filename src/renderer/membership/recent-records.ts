/*
 * Answers from the cache if it is fresh, else from a running request or a new one. There is one
 * slot for the cached page and one for the running request, so requests run one at a time, across
 * users too.
 */
import type { OrderRecordsPage } from '#shared/account/billing';
import type { ZarnApi } from '#shared/bridge/contract';

const RECENT_PAGE_SIZE = 5;
const RECENT_CACHE_TTL_MS = 60_000;

/** Returns a function that loads a user's newest records. Its callers share one request and a short-lived cache. */
export function createRecentRecords(getOrderRecords: ZarnApi['billing']['getOrderRecords'], now = Date.now) {
  let recentCache: { uid: string; page: OrderRecordsPage; at: number } | undefined;
  let inFlight: { uid: string; request: Promise<OrderRecordsPage> } | undefined;

  async function load(uid: string, source: string): Promise<OrderRecordsPage> {
    const page = await getOrderRecords(1, RECENT_PAGE_SIZE, source);
    // Reached only on success, so a failure leaves the old cache entry as it was. The minute
    // counts from the answer, not from the request.
    recentCache = { uid, page, at: now() };
    return page;
  }

  return async function fetchRecentOrderRecords(uid?: string, source = '', force = false): Promise<OrderRecordsPage> {
    if (!uid) return { total: 0, currentPage: 1, pageSize: RECENT_PAGE_SIZE, records: [] };
    if (!force && recentCache?.uid === uid && now() - recentCache.at < RECENT_CACHE_TTL_MS) return recentCache.page;
    if (!inFlight) {
      inFlight = { uid, request: load(uid, source).finally(() => (inFlight = undefined)) };
      return inFlight.request;
    }
    if (inFlight.uid === uid && !force) return inFlight.request;
    // A running request may be for another user or older than the change behind a forced call.
    // After the wait everything is checked again, since another waiting caller may have taken the
    // slot.
    await inFlight.request;
    return fetchRecentOrderRecords(uid, source, force);
  };
}
