import { Component, memo, type ReactNode, useState } from 'react';
import { zarn } from '../../bridge/zarn.ts';
import { useUnsavedTabs } from '../../store/unsaved-tabs.ts';
import { Button } from '../../ui/button.tsx';
import type { DockState } from '../dock-store.ts';
import { dockPackages, dockRegistry, useDockStore } from '../index.ts';
import type { DockPaneContext, DockPaneProps } from '../pane.ts';
import styles from './workspace-dock.module.css';

function collectDockPaneEntries(byConversation: DockState['byConversation'], mountedTabs: DockState['mountedTabs']) {
  return Object.entries(byConversation).flatMap(([conversationId, { tabs }]) =>
    tabs.filter(({ id }) => mountedTabs[id]).map((tab) => ({ conversationId, tab })),
  );
}

interface DockPanesProps {
  dockKey: string;
  /** Undefined while the dock is collapsed. */
  visibleTabId?: string;
  ctx: DockPaneContext;
}

/** Keeps the pane of every tab that was shown once, in all conversations. */
export function DockPanes({ dockKey, visibleTabId, ctx }: DockPanesProps) {
  const byConversation = useDockStore((state) => state.byConversation);
  const mountedTabs = useDockStore((state) => state.mountedTabs);
  return collectDockPaneEntries(byConversation, mountedTabs).map(({ conversationId, tab }) => (
    <PaneSlot
      key={tab.id}
      pluginId={tab.pluginId}
      tabId={tab.id}
      payload={tab.payload}
      active={tab.id === visibleTabId}
      ctx={conversationId === dockKey ? ctx : undefined}
    />
  ));
}

type DockPluginPaneProps = DockPaneProps & { pluginId: string };

/** Without `ctx`, the pane's conversation is not on screen, and the pane keeps the context that it last had. */
export function PaneSlot({ ctx, ...pane }: Omit<DockPluginPaneProps, 'ctx'> & { ctx?: DockPaneContext }) {
  const [kept, setKept] = useState(ctx);
  // The folder is looked up again when the user returns, which must not reload the pane.
  const isRechecking = ctx?.workspace.loading && kept?.workspace.loading === false;
  // A deleted task has no folder any more, but its unsaved changes still belong there.
  const isOrphaned = kept?.workspaceId && !ctx?.workspaceId && pane.tabId in useUnsavedTabs.getState();
  if (ctx && ctx !== kept && !isRechecking && !isOrphaned) setKept(ctx);
  return (
    <div className={styles.pane} role="tabpanel" inert={!pane.active} data-plugin={pane.pluginId}>
      <PaneBoundary>{kept && <DockPluginPane {...pane} ctx={kept} />}</PaneBoundary>
    </div>
  );
}

const DockPluginPane = memo(function DockPluginPane({ pluginId, ...props }: DockPluginPaneProps) {
  const plugin = dockRegistry.getDockPlugin(pluginId);
  if (plugin) return <plugin.createPane {...props} />;
  const name = dockPackages.packageRecords.get(pluginId)?.title ?? pluginId;
  return (
    <p className={styles.notice}>
      {`插件「${name}」已禁用或卸载——此页签保留至关闭；重新启用插件后新页签恢复完整能力。`}
    </p>
  );
});

/** Keeps a pane's render error from taking down the other tabs and the chat. */
class PaneBoundary extends Component<{ children: ReactNode }, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: Error): void {
    zarn.log.write('error', `[dock] 页签渲染失败：${error.message}`).catch(() => undefined);
  }

  override render(): ReactNode {
    if (!this.state.hasFailed) return this.props.children;
    return (
      <div className={styles.notice} role="alert">
        这个标签页无法显示
        <Button onClick={() => this.setState({ hasFailed: false })}>重试</Button>
      </div>
    );
  }
}
