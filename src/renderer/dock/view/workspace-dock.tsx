/*
 * Renders the panel of tabs next to a chat. The store's entry under the dock key supplies the
 * tabs, while the `collapsed` flag and the presence of a conversation id decide whether the panel
 * is open. When closed, the element stays in the tree with zero width and `inert`, so the panes
 * remain rendered. `useDockLayout` supplies the width, the resize handle and the ref for the outer
 * element. One memoized context goes to the tab bar actions, the new-tab pane and the panes, which
 * open previews and plugin tabs through it.
 */
import { Maximize2, Minimize2 } from 'lucide-react';
import { useEffect, useEffectEvent, useLayoutEffect, useMemo } from 'react';
import { useConversationArtifacts } from '../../artifacts/use-conversation-artifacts.ts';
import { announce } from '../../ui/announce.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { dockKeyOf, dockRegistry, showInDock, useDockStore } from '../index.ts';
import type { DockPaneContext, DockWorkspace } from '../pane.ts';
import { emptyConversation } from '../tabs.ts';
import { DockPanes } from './dock-panes.tsx';
import { CollapseButton } from './dock-toggle.tsx';
import { evaluateDockGate } from './gate.ts';
import { NewTabPane } from './new-tab-pane.tsx';
import { TabStrip } from './tab-strip.tsx';
import { MIN_DOCK_WIDTH_PX, useDockLayout } from './use-dock-layout.ts';
import styles from './workspace-dock.module.css';

interface WorkspaceDockProps extends DockWorkspace {
  /** Undefined on pages other than a chat, where the dock is hidden but keeps its panes. */
  conversationId?: string;
}

/** The tabs beside the chat. It must directly follow the main panel, whose space it shares. */
export function WorkspaceDock(props: WorkspaceDockProps) {
  const { conversationId } = props;
  const dockKey = dockKeyOf(conversationId);
  // The fallback is a shared constant, so the selector returns the same reference until the
  // conversation has state. A new object here would count as a change each time.
  const dock = useDockStore((state) => state.byConversation[dockKey] ?? emptyConversation);
  // The hook stands before `&&` because React needs the same hooks in every render. After the id
  // test it would be skipped on pages without a chat.
  const isOpen = useDockStore((state) => !state.collapsed) && conversationId !== undefined;
  const { setCollapsed, setFullscreen, mountDockTab } = useDockStore.getState();
  const { root, width, fullscreenWidth, isResizing, handle } = useDockLayout(conversationId);
  const ctx = usePaneContext(props);
  const { fullscreen } = ctx;
  // Undefined when the dock is closed, and also when `activeId` matches no tab. In an open dock
  // the latter brings up the new-tab pane.
  const visibleTab = isOpen ? dock.tabs.find(({ id }) => id === dock.activeId) : undefined;
  const plugin = visibleTab && dockRegistry.getDockPlugin(visibleTab.pluginId);

  // The focus often stays where the file was chosen. A web page may go on changing its title, which isn't news.
  const announceTab = useEffectEvent(() => (visibleTab ? announce(`已打开 ${visibleTab.title}`) : undefined));
  // Depends on the id alone, so a new title stays silent. Closing the dock makes the id undefined,
  // so opening it again announces the same tab once more.
  useEffect(() => announceTab(), [visibleTab?.id]);

  // Must stay below `useDockLayout`. Layout effects of a component run in call order, so that hook
  // has already switched the conversation, while `visibleTab` still dates from the render. That is
  // why `collapsed` is read from the store again.
  useLayoutEffect(() => {
    // A switch of conversation may just have collapsed the dock.
    if (visibleTab && !useDockStore.getState().collapsed) mountDockTab(visibleTab.id);
  }, [visibleTab, mountDockTab]);

  function collapse(): void {
    setFullscreen(false);
    setCollapsed(true);
  }

  // The outer element takes the space beside the chat, and the inner panel has its own width. With
  // 1400 px to share and a ratio of 0.5, both are 700 wide. Closing sets only the outer one to 0,
  // and fullscreen widens only the panel to 1400, so the chat's share doesn't change.
  return (
    <aside
      ref={root}
      className={styles.dock}
      style={{ width: isOpen ? width : 0 }}
      aria-label="工作区"
      inert={!isOpen}
      data-resizing={isResizing}
      data-own-keys
      data-fullscreen={(isOpen && fullscreen) || undefined}
      data-testid="workspace-dock"
    >
      <div className={styles.panel} style={{ width: fullscreen ? fullscreenWidth : width }} data-testid="dock-panel">
        {!fullscreen && (
          <div
            className={styles.handle}
            role="separator"
            aria-label="调整工作区宽度"
            aria-orientation="vertical"
            aria-valuemin={MIN_DOCK_WIDTH_PX}
            aria-valuemax={fullscreenWidth}
            aria-valuenow={width}
            tabIndex={0}
            {...handle}
          />
        )}
        <header className={styles.head}>
          <TabStrip dockKey={dockKey} dock={dock} isOpen={isOpen} />
          <div className={styles.actions}>
            {visibleTab && plugin?.tabBarActions && (
              <plugin.tabBarActions
                key={visibleTab.id}
                tabId={visibleTab.id}
                payload={visibleTab.payload}
                active
                ctx={ctx}
              />
            )}
            <IconButton
              icon={fullscreen ? Minimize2 : Maximize2}
              label={fullscreen ? '退出全屏' : '全屏'}
              onClick={() => setFullscreen(!fullscreen)}
            />
            {isOpen && <CollapseButton onClick={collapse} />}
          </div>
        </header>
        <div className={styles.panes}>
          {isOpen && !visibleTab && <NewTabPane ctx={ctx} />}
          <DockPanes dockKey={dockKey} visibleTabId={visibleTab?.id} ctx={ctx} />
        </div>
      </div>
    </aside>
  );
}

function usePaneContext(props: WorkspaceDockProps): DockPaneContext {
  const { conversationId, unavailableReason, loading, hostPath, workspaceId } = props;
  const fullscreen = useDockStore((state) => state.fullscreen);
  const artifacts = useConversationArtifacts(conversationId ?? '');
  // The dependencies are single values because `props` is a new object on each render. The context
  // keeps its identity until one of them changes.
  return useMemo(() => {
    const dockKey = dockKeyOf(conversationId);
    const workspace = { unavailableReason, loading, hostPath, workspaceId };
    return {
      conversationId,
      fullscreen,
      workspace,
      artifacts,
      hostPath,
      workspaceId,
      openPreview: (target, folder = hostPath) => showInDock(dockKey, target, folder),
      openEntry(pluginId) {
        // Any result other than undefined blocks the entry, and then the dock isn't revealed
        // either.
        if (evaluateDockGate(pluginId, { workspace }) !== undefined) return;
        const { revealPreview, openEntryTab } = useDockStore.getState();
        revealPreview(dockKey);
        openEntryTab(dockKey, pluginId);
      },
    };
  }, [conversationId, fullscreen, unavailableReason, loading, hostPath, workspaceId, artifacts]);
}
