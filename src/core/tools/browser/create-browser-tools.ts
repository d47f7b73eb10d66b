import type { Log } from '#core/base';
import type { AgentLimits } from '#core/runtime';
import { type AreaHandlers, IPC } from '#shared/bridge/contract';
import { delay } from '#shared/lib/async';
import { ZarnError, errorMessage } from '#shared/lib/errors';
import type { Shell } from '#shell';
import { BrowserPipeProxy } from './browser-pipe-proxy.ts';

interface BrowserToolsDeps {
  log: Log;
  shell: Shell;
  skillToken(): string;
  runningConversations(): string[];
  isAtWork(conversationId: string): boolean;
  isDockFull(conversationId: string): boolean;
  limits: AgentLimits;
  /** Whether the window's page is there and takes commands. */
  isPageListening(): boolean;
  /** The tabs with a web page that the window has, or had when it was closed. */
  pagesOf(conversationId: string): string[];
}

const TAG = '[browser-tools]';
const NO_WINDOW = '窗口没有打开，现在不能使用网页。先做不需要网页的事，或请用户打开窗口后再试';
/** How long the window and its web pages may take to load. */
const REOPEN_MS = 30_000;
const REOPEN_POLL_MS = 100;

/** The browser's tool server has no listener of its own: the dock's server hands it the requests. */
export function createBrowserTools(deps: BrowserToolsDeps) {
  const { log, shell, skillToken, runningConversations, isAtWork, isDockFull, limits } = deps;
  let isOpening = (_url: string) => false;
  shell.embedded.limitAgent({
    isOpening: (url) => isOpening(url),
    isAllowed: (url) => limits.mayReachHost(url),
    areLimited: () => limits.hasNetworkRules(),
  });

  async function create() {
    const [{ BrowserControlService }, { createBrowserPipeExecutor }] = await Promise.all([
      import('./browser-control.ts'),
      import('./executor.ts'),
    ]);
    const control = new BrowserControlService({
      pageById: (id) => shell.embedded.pageById(id),
      hasWindow: () => shell.windowPid !== undefined,
      requestTab: (request) => shell.broadcast(IPC.browser.openTab, request),
      isDockFull,
      limits,
      onTabUpdated: (update) => shell.broadcast(IPC.browser.tabUpdated, update),
    });
    isOpening = (url) => control.isOpening(url);
    return { control, executor: createBrowserPipeExecutor(control) };
  }
  let loading: ReturnType<typeof create> | undefined;
  const load = () => (loading ??= create());

  async function waitFor(isDone: () => boolean): Promise<void> {
    for (const deadline = Date.now() + REOPEN_MS; !isDone() && Date.now() < deadline;) await delay(REOPEN_POLL_MS);
  }

  const isOpen = () => shell.windowPid !== undefined && deps.isPageListening();

  /** Opens the closed window out of the user's way, with the web pages of all tasks that are running. */
  async function reopen(conversationId: string): Promise<void> {
    const tabs = [...new Set([conversationId, ...runningConversations()])].flatMap((id) => deps.pagesOf(id));
    const isClosed = () => shell.windowPid === undefined;
    // The page may only be loading again. Or its window has just closed, and the core is about to notice it.
    await waitFor(() => isOpen() || isClosed());
    const wasClosed = isClosed();
    // Asked only once, because the user may close the window again while it loads.
    if (wasClosed) await shell.show().catch((error) => log.warn(`${TAG} 窗口没有打开: ${errorMessage(error)}`));
    await waitFor(() => isOpen() || isClosed());
    // An opening window first takes its former place.
    if (wasClosed && isOpen()) await shell.window.setState('minimized').catch(() => undefined);
    const { control } = await load();
    await waitFor(() => isClosed() || tabs.every((tabId) => control.hasTab(tabId)));
    if (!isOpen()) throw new ZarnError(NO_WINDOW, 'BROWSER_PROXY_NOT_READY');
    await control.whenShown(tabs);
  }

  let reopening: Promise<void> | undefined;
  /** Web pages live in the window, so it opens again for the agent if the user has closed it. */
  async function requireWindow(conversationId: string): Promise<void> {
    if (!isOpen()) reopening ??= reopen(conversationId).finally(() => (reopening = undefined));
    await reopening;
  }

  return {
    server: new BrowserPipeProxy({
      logger: log,
      configProvider: () => ({ skillToken: skillToken() }),
      activeConversationProvider() {
        const running = new Set(runningConversations());
        return running.size === 1 ? [...running][0] : undefined;
      },
      isAtWork,
      limits,
      requireWindow,
      executor: async () => (await load()).executor,
    }),
    handlers: {
      registerTab: async (...args) => (await load()).control.registerTab(...args),
    } satisfies AreaHandlers<'browser'>,
    stop: () => void loading?.then(({ control }) => control.stop()),
  };
}
