import type { Log } from '#core/base';
import { type AreaHandlers, IPC } from '#shared/bridge/contract';
import type { Shell } from '#shell';
import { BrowserPipeProxy } from './browser-pipe-proxy.ts';
import { type ReadableFilesDeps, mayReadFile } from './readable-files.ts';

interface BrowserToolsDeps extends ReadableFilesDeps {
  log: Log;
  shell: Shell;
  skillToken(): string;
  runningConversations(): string[];
  isAtWork(conversationId: string): boolean;
  isDockFull(conversationId: string): boolean;
}

/** The browser's tool server has no listener of its own: the dock's server hands it the requests. */
export function createBrowserTools(deps: BrowserToolsDeps) {
  const { log, shell, skillToken, runningConversations, isAtWork, isDockFull } = deps;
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
      mayReadFile: (conversationId, path) => mayReadFile(deps, conversationId, path),
      onTabUpdated: (update) => shell.broadcast(IPC.browser.tabUpdated, update),
    });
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
      executor: async () => (await load()).executor,
    }),
    handlers: {
      registerTab: async (...args) => (await load()).control.registerTab(...args),
    } satisfies AreaHandlers<'browser'>,
    stop: () => void loading?.then(({ control }) => control.stop()),
  };
}
