import type { Feature, Logger } from '#core/base';
import type { Runtime } from '#core/runtime';
import type { TurnRegister } from '#core/turns';
import { FolderRules } from '#core/workspaces';
import { IPC } from '#shared/bridge/contract';
import { debugSetting } from '#shared/lib/build-flavor';
import type { Shell } from '#shell';
import { createBrowserTools } from './browser/create-browser-tools.ts';
import { type DesktopControlDeps, createDesktopControl } from './desktop/create-desktop-control.ts';
import { DockPipeProxy } from './dock/dock-pipe-proxy.ts';
import { findCaller } from './dock/find-caller.ts';
import type { ThemeDeps } from './theme/theme-routes.ts';
import { createThemeServer } from './theme/theme-server.ts';

export interface ToolsDeps extends DesktopControlDeps, ThemeDeps {
  log: Logger;
  shell: Shell;
  runtime: Pick<Runtime, 'service' | 'desktopAccess' | 'skillToken' | 'limits'>;
  turns: Pick<TurnRegister, 'of'>;
  taskFolder(conversationId: string): Promise<string | undefined>;
  /** The conversations in which the local agent is working right now. */
  runningConversations(): string[];
}

export type Tools = Awaited<ReturnType<typeof createTools>>;

/** The local servers through which the agent's skills use the application. They listen before the agent starts. */
export async function createTools(deps: ToolsDeps) {
  const { log, platform, shell, runtime, turns, runningConversations } = deps;

  const isGuarded = debugSetting('TOOL_GUARD') !== 'off';
  const isAtWork = (id: string) => !isGuarded || runningConversations().includes(id);
  const skillToken = () => runtime.skillToken();
  const folders = new FolderRules(platform.path);
  const browser = createBrowserTools({
    ...deps,
    isAtWork,
    skillToken,
    isDockFull: (conversationId) => dock.isFull(conversationId),
    limits: runtime.limits,
    isPageListening: () => isPageListening,
    pagesOf: (conversationId) => dock.pagesOf(conversationId),
  });

  // A page reports as soon as it can run commands.
  let isPageListening = false;
  shell.onPageGone(() => (isPageListening = false));
  const dock = new DockPipeProxy({
    logger: log,
    tcp: true,
    configProvider: () => ({ skillToken: skillToken() }),
    rendererBridge: {
      isReady: () => isPageListening,
      sendExecute: (request) => shell.broadcast(IPC.dock.executePush, request),
    },
    findCaller: (process) =>
      findCaller(
        {
          ...deps,
          isSameFolder: (a, b) => folders.same(a, b),
          openCalls(id) {
            const open = turns.of(id);
            return open.some(({ starter }) => starter === 'schedule')
              ? undefined
              : open.flatMap(({ openCalls }) => openCalls);
          },
        },
        process,
      ),
    isAtWork,
    limits: runtime.limits,
    browserEndpointHandler: (request, response) => browser.server.handleRequest(request, response),
    onAudit: (record) => log.writeAudit({ ...record, source: 'main' }),
  });

  const desktop = createDesktopControl(deps);
  const themes = createThemeServer(deps, skillToken);

  const servers = {
    ZARN_DESKTOP_API_BASE: desktop.server,
    ZARN_THEME_API_BASE: themes.server,
    ZARN_DOCK_API_BASE: dock,
  };
  await Promise.all(Object.values(servers).map((server) => server.start()));

  const feature = {
    handlers: {
      browser: browser.handlers,
      dock: {
        async reportRegistry(report) {
          if (dock.handleRegistryReport(report)) isPageListening = true;
        },
        executeResult: async (response) => void dock.handleCommandResponse(response),
      },
    },
    userAreas: [desktop.userArea],
    async onSignIn(signal) {
      await runtime.service.settled();
      if (!signal.aborted) await desktop.refresh();
    },
    onSignOut: themes.reset,
    // Beside the disposal, so that the wait for the host doesn't delay the other features.
    onQuit: () => desktop.userArea.leave(),
    dispose() {
      for (const server of Object.values(servers)) server.stop();
      browser.stop();
    },
  } satisfies Feature;

  return {
    ...feature,
    refreshDesktopAgent: desktop.refresh,
    whileSkillUnused: desktop.whileUnused,
    /** The variables that tell skills where the servers are. */
    agentEnvironment(): Record<string, string> {
      const variables: Record<string, string> = { ZARN_DESKTOP_TOKEN: runtime.desktopAccess.token };
      for (const [name, { origin }] of Object.entries(servers)) if (origin) variables[name] = origin;
      return variables;
    },
  };
}
