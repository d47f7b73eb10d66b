import type { Log } from '#core/base';
import type { AgentLimits } from '#core/runtime';
import { type AreaHandlers, IPC } from '#shared/bridge/contract';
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
}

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
      executor: async () => (await load()).executor,
    }),
    handlers: {
      registerTab: async (...args) => (await load()).control.registerTab(...args),
    } satisfies AreaHandlers<'browser'>,
    stop: () => void loading?.then(({ control }) => control.stop()),
  };
}
