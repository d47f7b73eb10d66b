import type { Log } from '#core/base';
import type { AgentLimits } from '#core/runtime';
import { type AreaHandlers, IPC } from '#shared/bridge/contract';
import { delay } from '#shared/lib/async';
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

  /** Web pages live in the window. If the user has closed it, it opens again for the agent, but out of the way. */
  async function requireWindow(conversationId: string): Promise<void> {
    // The browser may end before the core notices that its page is gone.
    const isOpen = () => shell.windowPid !== undefined && deps.isPageListening();
    if (isOpen()) return;
    const tabs = deps.pagesOf(conversationId);
    let wasClosed = false;
    await waitFor(() => {
      // It may also be closing right now.
      const isClosed = shell.windowPid === undefined;
      if (isClosed) shell.show().catch(() => undefined);
      wasClosed ||= isClosed;
      return isOpen();
    });
    // An opening window first takes its former place.
    if (wasClosed) await shell.window.setState('minimized').catch(() => undefined);
    const { control } = await load();
    await waitFor(() => tabs.every((tabId) => control.hasTab(tabId)));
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
