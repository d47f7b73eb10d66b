import { delay } from '#shared/lib/async';
import { zarn } from '../../bridge/zarn.ts';
import { useAppStore } from '../../store/index.ts';
import { dockPackages, dockRegistry, useDockStore } from '../index.ts';
import type { DockCommandDeps } from './commands.ts';
import { executeDockCommand } from './execute.ts';
import { buildReport } from './report.ts';

const REPORT_DELAY_MS = 150;
/** Not an animation frame, which never comes while the window is minimised. */
const RENDER_WAIT_MS = 50;

const deps: DockCommandDeps = {
  dock: useDockStore.getState,
  isPluginAvailable: (id) => dockRegistry.getDockPlugin(id) !== undefined && dockPackages.isPluginActive(id),
  async showTab(conversationId, tabId) {
    const { setActive, setCollapsed, bumpAgentOpen, collapsed } = useDockStore.getState();
    setActive(conversationId, tabId);
    if (collapsed && useAppStore.getState().activeConversationId === conversationId) {
      setCollapsed(false);
      bumpAgentOpen();
    }
    await delay(RENDER_WAIT_MS);
  },
  getDiff(conversationId) {
    const { workspaceId } = useAppStore.getState().conversations.find(({ id }) => id === conversationId) ?? {};
    return zarn.review.getDiff({ workspaceId, conversationId });
  },
};

let isInstalled = false;

/** Runs the agent's dock commands, and keeps the core's list of tabs and commands current. */
export function installDockAgentBridge(): void {
  if (isInstalled) return;
  isInstalled = true;
  const ignore = () => undefined;
  zarn.dock.onExecutePush((request) => {
    executeDockCommand(request, deps).then(zarn.dock.executeResult).catch(ignore);
  });

  let timer: ReturnType<typeof setTimeout> | undefined;
  function reportSoon(): void {
    clearTimeout(timer);
    timer = setTimeout(() => {
      const report = buildReport(useDockStore.getState().byConversation, dockRegistry.getCatalogRevision());
      zarn.dock.reportRegistry(report).catch(ignore);
    }, REPORT_DELAY_MS);
  }
  useDockStore.subscribe(reportSoon);
  reportSoon();
}
