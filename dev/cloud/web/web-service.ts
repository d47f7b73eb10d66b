/*
 * Answers requests below one path prefix with library files, sample pages or a list of the pages.
 * Other paths return false with the response untouched, and true means that an answer was given.
 * Library requests branch off before the form is read; after that, names with special behaviour
 * are handled ahead of the general page lookup. The signed-in user lives only in the browser's
 * cookie, so the service keeps no sessions.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { readForm, requestOrigin, requestUrl, sendHtml } from '../http.ts';
import { defineService } from '../service.ts';
import { LIBRARIES, serveLibrary } from './libraries.ts';
import { LIBRARY_PAGES } from './library-pages.ts';
import { WEB_PAGES } from './pages.ts';

export const WEB_PATH = '/web/';
const COOKIE = 'web_user';
const SLOW_MS = 3000;
const PAGES = { ...WEB_PAGES, ...LIBRARY_PAGES };

/** Web pages for the in-app browser and the agent that drives it. */
export const webService = defineService({
  create: () => ({
    async handle(request, response) {
      const { pathname, searchParams } = requestUrl(request);
      if (!pathname.startsWith(WEB_PATH)) return false;
      const name = pathname.slice(WEB_PATH.length);
      if (name.startsWith(LIBRARIES)) {
        await serveLibrary(name, response);
        return true;
      }
      const fields = new URLSearchParams([...searchParams, ...(await readForm(request))]);
      // A missing "ms" waits 3000 milliseconds, while ms=0 does not delay. With ref set to false,
      // a pending wait does not keep the process alive.
      if (name === 'slow') await sleep(Number(fields.get('ms') ?? SLOW_MS), undefined, { ref: false });
      // The header has to be set before any branch below sends the response.
      if (name === 'deny') response.setHeader('X-Frame-Options', 'DENY');

      if (name === 'download') {
        response.writeHead(200, { 'Content-Disposition': 'attachment; filename="download.txt"' }).end('content');
      } else if (name === 'account' && fields.has('user')) {
        // Encoding keeps a semicolon in the name from ending the cookie value. The cookie lasts
        // one day.
        const cookie = `${COOKIE}=${encodeURIComponent(fields.get('user')!)}; Path=${WEB_PATH}; Max-Age=86400; HttpOnly`;
        // A 303 makes the browser fetch the page with GET, so a reload does not post the form
        // again.
        response.writeHead(303, { Location: pathname, 'Set-Cookie': cookie }).end();
      } else if (Object.hasOwn(PAGES, name)) {
        const other = new URL(WEB_PATH, requestOrigin(request));
        other.hostname = other.hostname === 'localhost' ? '127.0.0.1' : 'localhost';
        // Cookies "a=1; web_user=x" become "a=1&web_user=x", which URLSearchParams splits and
        // decodes. Without a cookie header the user is undefined.
        const user = new URLSearchParams(request.headers.cookie?.replaceAll('; ', '&')).get(COOKIE) ?? undefined;
        const page = PAGES[name]!;
        sendHtml(response, html(page.title, page.body({ fields, user, otherOrigin: other.href })));
      } else {
        // The same list serves as the start page with status 200 and, for an unknown name, as the
        // 404 page.
        const links = Object.entries(PAGES).map(
          ([path, { title }]) => `<li><a href="${WEB_PATH}${path}">${title}</a></li>`,
        );
        sendHtml(response, html(name ? '没有这个页面' : '示例网页', `<ul>${links.join('')}</ul>`), name ? 404 : 200);
      }
      return true;
    },
  }),
});

function html(title: string, body: string): string {
  return `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>${title}</title>
    <body style="margin: 24px; font: 15px/1.6 system-ui, sans-serif"><h1>${title}</h1>${body}</body></html>`;
}
