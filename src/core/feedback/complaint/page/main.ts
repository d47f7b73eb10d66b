import { COMPLAIN_BRIDGE, type ComplainMeta } from '#shared/desktop/complaint';
import { decorateComplainSubmitBody } from './decorate.ts';

/** Injected before this script by the core and the embedded browser. */
declare const COMPLAIN_INFO: string;
declare const COMPLAIN_META: string;
declare function sendToHost(channel: string, text: string): void;

const MAX_SHOWN_DESC = 80;
const meta = JSON.parse(COMPLAIN_META) as ComplainMeta;

function notifyHost(channel: string, value: unknown): void {
  try {
    sendToHost(channel, typeof value === 'string' ? value : (JSON.stringify(value) ?? '{}'));
  } catch {
    // A failure to notify the host must not break the page.
  }
}

function rewriteBody<T>(url: string, body: T): T | string {
  const decorated = decorateComplainSubmitBody(url, body, meta);
  if (!decorated) return body;
  notifyHost(COMPLAIN_BRIDGE.event, {
    eventType: 'zarn.submitDecorated',
    path: '/api/v2/h5/complaints/submit',
    message: `complainDesc=${decorated.complainDesc.slice(0, MAX_SHOWN_DESC)}`,
    code: '',
  });
  return decorated.body;
}

/** Stops the page from bouncing or swiping back in its history when a scroll reaches the edge of the dialog. */
function applyScrollLock(): void {
  try {
    // A constructed sheet needs no document element, and the page's content policy doesn't block it.
    const sheet = new CSSStyleSheet();
    sheet.replaceSync('html, body { overscroll-behavior: none !important; }');
    document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet];
  } catch (error) {
    console.warn('scroll lock on failed:', error);
  }
}

applyScrollLock();

const urls = new WeakMap<XMLHttpRequest, string>();
const { open, send } = XMLHttpRequest.prototype;
XMLHttpRequest.prototype.open = function (this: XMLHttpRequest, ...args: unknown[]) {
  urls.set(this, String(args[1]));
  return Reflect.apply(open, this, args) as void;
};
XMLHttpRequest.prototype.send = function (body) {
  return send.call(this, rewriteBody(urls.get(this) ?? '', body));
};

const originalFetch = window.fetch;
window.fetch = (input, init) => {
  if (typeof init?.body !== 'string') return originalFetch(input, init);
  const url = input instanceof Request ? input.url : String(input);
  return originalFetch(input, { ...init, body: rewriteBody(url, init.body) });
};

Object.defineProperty(window, 'complainJSInterface', {
  value: {
    complainAddInfo: () => COMPLAIN_INFO || '{}',
    refreshAccessToken: () => Promise.resolve(''),
    afterSubmit: (result: unknown) => notifyHost(COMPLAIN_BRIDGE.afterSubmit, result),
    onEvent: (event: unknown) => notifyHost(COMPLAIN_BRIDGE.event, event),
    operate() {},
  },
});
notifyHost(COMPLAIN_BRIDGE.event, { eventType: 'zarn.bridgeReady' });
