import { ZarnError } from '#shared/lib/errors';
import { type Fields, numberOf, textOf } from '#shared/lib/fields';
import { describeInvalidAction, parseBrowserTabAction } from './action.ts';
import type { BrowserExecutor, Call, TabCall } from './executor.ts';
import { isNavigableUrl } from './navigation-url.ts';

type Route = (executor: BrowserExecutor, body: Fields, call: Call) => Promise<object>;

export const HEALTH_PATH = '/browser/health';
export const GET_PATHS = [HEALTH_PATH, '/browser/tabs'];

function need<T>(value: T | undefined, message: string): T {
  if (value === undefined) throw new ZarnError(message, 'BROWSER_BAD_REQUEST');
  return value;
}

function urlOf(body: Fields): string {
  const url = need(textOf(body.url), '缺少 url');
  if (!isNavigableUrl(url)) throw new ZarnError(`仅支持 http/https 地址：${url}`, 'INVALID_URL');
  return url;
}

type TabRoute = (executor: BrowserExecutor, body: Fields, tab: TabCall) => Promise<object>;

function onTab(run: TabRoute): Route {
  return (executor, body, call) => run(executor, body, { ...call, tabId: need(textOf(body.tabId), '缺少 tabId') });
}

/** For everything that reads or operates the page. */
function onPage(run: TabRoute): Route {
  return onTab((executor, body, tab) => executor.usePage(tab, async () => run(executor, body, tab)));
}

/** Each route checks its body and calls the executor. */
export const ROUTES = new Map<string, Route>(
  Object.entries<Route>({
    [HEALTH_PATH]: (executor) => executor.health(),
    '/browser/tabs': (executor, _body, call) => executor.tabs(call),
    '/browser/open': (executor, body, call) => executor.open({ ...call, url: urlOf(body) }),
    '/browser/navigate': onTab((executor, body, tab) =>
      executor.navigate({ ...tab, url: urlOf(body), waitUntil: textOf(body.waitUntil) }),
    ),
    '/browser/state': onPage((executor, _body, tab) => executor.state(tab)),
    '/browser/snapshot': onPage((executor, body, tab) => executor.snapshot({ ...tab, max: numberOf(body.max) })),
    '/browser/text': onPage((executor, body, tab) =>
      executor.text({
        ...tab,
        ref: textOf(body.ref),
        selector: textOf(body.selector),
        maxChars: numberOf(body.maxChars),
      }),
    ),
    '/browser/element-info': onPage((executor, { x, y }, tab) =>
      executor.elementInfo({ ...tab, x: need(numberOf(x), '缺少 x/y'), y: need(numberOf(y), '缺少 x/y') }),
    ),
    '/browser/act': onPage((executor, body, tab) => {
      const action = need(parseBrowserTabAction(body.action), describeInvalidAction(body.action));
      return executor.act({ ...tab, action });
    }),
    '/browser/screenshot': onPage((executor, _body, tab) => executor.screenshot(tab)),
    '/browser/wait': onPage((executor, body, tab) => {
      const [selector, text] = [textOf(body.selector), textOf(body.text)];
      need(selector ?? text, '需要 selector 或 text');
      return executor.wait({ ...tab, selector, text, timeoutMs: numberOf(body.timeoutMs) });
    }),
  }),
);
