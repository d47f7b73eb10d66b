import { delay } from '#shared/lib/async';
import { zarn } from '../../bridge/zarn.ts';
import { useAppStore } from '../../store/index.ts';
import { dockPackages, dockRegistry, useDockStore } from '../index.ts';
import { type DockCommandDeps, DockRefusal } from './commands.ts';
import { executeDockCommand } from './execute.ts';
import { buildReport } from './report.ts';
import { isTypingInPane, watchTyping } from './typing.ts';

const REPORT_DELAY_MS = 150;
/** Not an animation frame, which never comes while the window is minimised. */
const RENDER_WAIT_MS = 50;

/** Otherwise the rest of what the user is typing would land on another slide, cell or tab. */
function refuseWhileTyping(): void {
  if (!isTypingInPane()) return;
  throw new DockRefusal('USER_TYPING', '用户正在编辑，界面没有跳转', '告诉用户改在哪里；必须打开页签时，稍后再试');
}

const deps: DockCommandDeps = {
  dock: useDockStore.getState,
  isPluginAvailable: (id) => dockRegistry.getDockPlugin(id) !== undefined && dockPackages.isPluginActive(id),
  async showTab(conversationId, tabId) {
    const isOnScreen = useAppStore.getState().activeConversationId === conversationId;
    if (isOnScreen) refuseWhileTyping();
    const { setActive, setCollapsed, bumpAgentOpen, collapsed } = useDockStore.getState();
    setActive(conversationId, tabId);
    if (collapsed && isOnScreen) {
      setCollapsed(false);
      bumpAgentOpen();
    }
    await delay(RENDER_WAIT_MS);
    return isOnScreen;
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
  watchTyping();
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
