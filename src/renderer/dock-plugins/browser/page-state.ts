import type { EmbeddedEvent, ScriptDialog } from '#shared/desktop/embedded';
import { fileNameFromPath, normalizePreviewUrl } from '#shared/files/preview-paths';
import { percentDecoded } from '#shared/lib/percent-decoded';
import type { DockTabMeta } from '../../dock/tabs.ts';

/** "resend" is our own question: whether to reload a page that answers a form. */
export type PageQuestion = ScriptDialog | { kind: 'resend' };

export interface PageState {
  /** Empty until the tab has an address. */
  url: string;
  status: 'loading' | 'loaded' | 'failed' | 'untrusted' | 'missing' | 'gone';
  canGoBack: boolean;
  canGoForward: boolean;
  /** Waits for the user's answer. */
  dialog?: PageQuestion;
  controlledByAgent: boolean;
  /** The page has tried to start a download. */
  isDownload: boolean;
  /** A reload would send a form again. */
  wasPosted: boolean;
}

export const BLANK_PAGE: PageState = {
  url: '',
  status: 'loaded',
  canGoBack: false,
  canGoForward: false,
  controlledByAgent: false,
  isDownload: false,
  wasPosted: false,
};

/** A load is aborted when another one replaces it, or when it turns out to be a download. */
const isFatalPreviewLoadFailure = (failure: EmbeddedEvent & { type: 'fail' }) =>
  failure.isMainFrame && failure.errorDescription !== 'Aborted';

/** Returns the address that the user has typed. The browser would also accept words, as the name of a host. */
export function readAddress(text: string): string | undefined {
  const address = normalizePreviewUrl(text);
  const isWords = address && /^https?:\/\/[^/?#]*\s/i.test(address);
  return !isWords && address && URL.canParse(address) ? address : undefined;
}

/**
 * Shows Chinese letters as such. What could mislead the reader or change the address stays encoded, and a user name is
 * left out, because it could pass for the site: "http://bank.cn@other.cn/".
 */
export function readableUrl(url: string): string {
  return url.replace(/^(https?:\/\/)[^/?#]*@/i, '$1').replace(/(?:%[89a-f][\da-f])+/gi, (encoded) => {
    const text = percentDecoded(encoded);
    return /[\p{C}\p{Z}]/u.test(text) ? encoded : text;
  });
}

/** A page can make a file and open it. Nobody else can, and it ends with the page. */
const isOwnFile = (url: string) => url.startsWith('blob:');

function siteLabel(url: string): string {
  const source = isOwnFile(url) ? new URL(url).origin : url;
  return (URL.canParse(source) && new URL(source).host) || fileNameFromPath(readableUrl(url));
}

/** Returns what an event of the page changes in the pane and in the dock's tab. */
export function readPageEvent(
  event: EmbeddedEvent,
  now: PageState,
): { state?: Partial<PageState>; meta?: DockTabMeta } {
  switch (event.type) {
    case 'start':
      return { state: { status: 'loading', isDownload: false }, meta: { title: siteLabel(event.url), iconUrl: null } };
    case 'document':
      return { state: { wasPosted: event.wasPosted, dialog: undefined } };
    case 'navigated':
      // The tab opens again with the page that has made the file.
      return {
        state: { url: event.url, isDownload: false },
        meta: isOwnFile(event.url) ? undefined : { url: event.url },
      };
    case 'stayed':
      return { state: { url: event.url }, meta: { url: event.url } };
    case 'history':
      return { state: { canGoBack: event.canGoBack, canGoForward: event.canGoForward } };
    case 'finish':
    case 'stop':
      // The browser's own error page finishes loading too.
      return now.status === 'loading' ? { state: { status: 'loaded' } } : {};
    case 'fail':
      if (!isFatalPreviewLoadFailure(event)) return {};
      if (/ERR_CERT_/i.test(event.errorDescription)) return { state: { status: 'untrusted' } };
      return { state: { status: /ERR_FILE_NOT_FOUND/i.test(event.errorDescription) ? 'missing' : 'failed' } };
    case 'meta': {
      const iconUrl = event.icons.find((url) => /^(?:https?:\/\/|data:image\/)/i.test(url)) ?? null;
      return { meta: { title: event.title.trim() || undefined, iconUrl } };
    }
    case 'download':
      return { state: { isDownload: true } };
    case 'dialog':
      return { state: { dialog: event } };
    case 'dialog-closed':
      return { state: { dialog: undefined } };
    case 'gone':
      return { state: { ...BLANK_PAGE, url: now.url, status: 'gone', dialog: undefined } };
    default:
      return {};
  }
}
