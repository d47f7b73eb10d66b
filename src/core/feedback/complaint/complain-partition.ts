/*
 * Builds the object that governs an embedded browser showing the complaint page: which URLs it
 * allows, which script it supplies and what goes to the log. The set of allowed origins is
 * computed once from the centre URLs and then used by the navigation check, the request log filter
 * and the guard inside the script. The script text is assembled anew on each call, so it carries
 * whatever the service holds at that moment.
 */
import { readFile } from 'node:fs/promises';
import type { Log } from '#core/base';
import { COMPLAIN_WEBVIEW_PARTITION } from '#shared/desktop/complaint';
import type { EmbeddedEvent } from '#shared/desktop/embedded';
import type { EmbeddedPartition, EmbeddedRequest } from '#shell';
import type { ComplainService } from './complain-service.ts';
import { describePayload } from './describe-payload.ts';

export interface ComplainPartitionDeps {
  log: Log;
  service: Pick<ComplainService, 'readInfo' | 'readMeta'>;
  /** Complaint centre URLs of all access zones. */
  centreUrls: string[];
  /** Path of the bundled script that bridges the page and the application. */
  complainBridgePreloadPath: string;
}

const MAX_LOGGED_BODY = 1500;

/** The complaint page's browser partition. Restricts navigation to the complaint centre and logs page activity. */
export function createComplainPartition(deps: ComplainPartitionDeps): EmbeddedPartition {
  const { log, service } = deps;
  // Comparing origins ignores paths and queries. `new URL` throws on a malformed centre URL, so a
  // bad configuration fails here and not during navigation.
  const origins = new Set(deps.centreUrls.map((url) => new URL(url).origin));
  const isComplainCenterUrl = (url: string) => URL.canParse(url) && origins.has(new URL(url).origin);
  return {
    name: COMPLAIN_WEBVIEW_PARTITION,
    allows: isComplainCenterUrl,
    async script() {
      const bundle = await readFile(deps.complainBridgePreloadPath, 'utf8');
      // Both texts are already JSON. Encoding them again makes each a JavaScript string literal,
      // so `{"uid":"42"}` reaches the page as a string that it still has to parse.
      const [info, meta] = [service.readInfo(), service.readMeta()].map((text) => JSON.stringify(text));
      return `if (${JSON.stringify([...origins])}.includes(location.origin)) {
        const COMPLAIN_INFO = ${info}, COMPLAIN_META = ${meta};
        ${bundle}
      }`;
    },
    onEvent: (event) => logEvent(log, event),
    onRequest(request) {
      // `allows` doesn't cover this callback, so requests to other origins are filtered out here.
      if (isComplainCenterUrl(request.url)) logRequest(log, request);
    },
  };
}

function logEvent(log: Log, event: EmbeddedEvent): void {
  switch (event.type) {
    case 'start':
      return log.info(`[complain] guest start-navigation ${shortUrl(event.url)}`);
    case 'dom-ready':
      return log.info('[complain] guest dom-ready');
    case 'finish':
      return log.info('[complain] guest did-finish-load');
    case 'fail': {
      const { errorDescription, isMainFrame } = event;
      const url = shortUrl(event.url);
      return log.warn(`[complain] guest did-fail-load desc=${errorDescription} main=${isMainFrame} url=${url}`);
    }
    case 'gone':
      return log.warn(`[complain] guest render-process-gone reason=${event.reason}`);
    default:
  }
}

function logRequest(log: Log, { method, url, postData = '' }: EmbeddedRequest): void {
  const { pathname } = new URL(url);
  if (!pathname.startsWith('/api/')) return;
  // Redaction has to come before the cut: JSON cut in the middle no longer parses and would be
  // logged as a bare length.
  const body = describePayload(postData).slice(0, MAX_LOGGED_BODY);
  log.info(`[complain] http ${method} ${pathname} body=${body}`);
}

function shortUrl(url: string): string {
  // Drops the query and fragment from logged URLs, and keeps `new URL` from throwing on a
  // malformed one.
  if (!URL.canParse(url)) return '<invalid>';
  const { origin, pathname } = new URL(url);
  return origin + pathname;
}
