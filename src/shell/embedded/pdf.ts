import type { Protocol } from 'devtools-protocol';
import type { DevToolsSession } from '../browser/devtools-session.ts';

type Paused = Protocol.Fetch.RequestPausedEvent;

/** A larger file would hold up the core, through which it passes as text. */
const MAX_KEPT_BYTES = 5 * 1024 * 1024;
/** Loads the page's file again, and shows it as one of the browser's own, because its site may refuse frames. */
const LOAD_AGAIN = `fetch(location).then((response) => response.blob()).then(URL.createObjectURL, () => '')
  .then((source) => { document.querySelector('iframe').src = source + (location.hash || '#navpanes=0'); })`;

const typed = (type: string) => [{ name: 'Content-Type', value: type }];

function headerOf({ responseHeaders = [] }: Paused, wanted: string): string {
  return responseHeaders.find(({ name }) => name.toLowerCase() === wanted)?.value ?? '';
}

/** Whether a response is a PDF that its site wants to be shown rather than saved. */
export const isPdf = (paused: Paused) =>
  /^application\/pdf\b/i.test(headerOf(paused, 'content-type')) &&
  !/^attachment\b/i.test(headerOf(paused, 'content-disposition'));

/**
 * Shows PDFs. The browser's viewer runs in a partition only within a frame, so the page becomes one with such a frame. It
 * gets the file that has arrived, because many sites refuse frames or give a file only once. A large file is loaded again
 * by the page.
 */
export class PdfPages {
  #file: { url: string; body: string } | undefined;

  /** Replies to a request for a page with a page that contains the response. */
  async show(session: DevToolsSession, paused: Paused): Promise<void> {
    const { requestId, request } = paused;
    // The viewer's list of pages would take half of a narrow pane.
    const { url, urlFragment = '#navpanes=0' } = request;
    const escape = (text: string) => text.replace(/[&"<]/g, (letter) => `&#${letter.charCodeAt(0)};`);
    const isLarge = url.startsWith('file:') || Number(headerOf(paused, 'content-length')) > MAX_KEPT_BYTES;
    let frame = `<iframe src="data:text/plain;charset=utf-8,正在打开…"></iframe><script>${LOAD_AGAIN}</script>`;
    if (!isLarge || request.method !== 'GET') {
      const { body, base64Encoded } = await session.send('Fetch.getResponseBody', { requestId });
      this.#file = { url, body: base64Encoded ? body : Buffer.from(body).toString('base64') };
      frame = `<iframe src="${escape(url + urlFragment)}"></iframe>`;
    }
    const page = `<!doctype html><meta charset="utf-8"><title>${escape(new URL(url).pathname.split('/').at(-1)!)}</title>
      <style>html, body, iframe { display: block; width: 100%; height: 100%; margin: 0; border: 0 }</style>
      ${frame}`;
    await session.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: 200,
      responseHeaders: typed('text/html; charset=utf-8'),
      body: Buffer.from(page).toString('base64'),
    });
  }

  /** Replies to the request of the frame. Returns false for any other request. */
  async serve(session: DevToolsSession, { requestId, request }: Paused): Promise<boolean> {
    const file = this.#file;
    if (file?.url !== request.url) return false;
    this.#file = undefined;
    const responseHeaders = typed('application/pdf');
    await session.send('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body: file.body });
    return true;
  }
}
