import { useEffect, useLayoutEffect, useState } from 'react';
import { useMatch } from 'react-router-dom';
import { BackgroundBrowserTabs, useAgentOpenTabListener } from '../dock-plugins/browser/agent-tabs.ts';
import { installDockPlugins } from '../dock-plugins/builtin-packages.ts';
import { dockKeyOf, useDockStore } from '../dock/index.ts';
import { restoreDockState } from '../dock/kept-state.ts';
import { OrphanedDocks, UnsavedFileQuestion } from '../dock/view/unsaved-first.tsx';
import { lazyComponent } from '../ui/lazy-component.ts';

installDockPlugins();

const DockHost = lazyComponent(async () => (await import('./dock-host.tsx')).DockHost);

/** Loads the dock when it is first expanded. From then on it stays mounted on every page, to keep its panes alive. */
export function DockSlot() {
  const conversationId = useMatch('/chat/:id')?.params.id;
  const collapsed = useDockStore((state) => state.collapsed);
  const [wasExpanded, setWasExpanded] = useState(false);
  useEffect(() => void restoreDockState(), []);
  useEffect(() => void import('../dock/agent/bridge.ts').then((bridge) => bridge.installDockAgentBridge()), []);
  useAgentOpenTabListener(conversationId);
  if (!collapsed && !wasExpanded) setWasExpanded(true);
  useLayoutEffect(() => {
    const { byConversation, setCollapsed } = useDockStore.getState();
    const shownKey = dockKeyOf(conversationId);
    useDockStore.setState({ shownKey });
    // From then on, the dock remembers this itself.
    if (!wasExpanded && byConversation[shownKey]?.dockCollapsed === false) setCollapsed(false);
  }, [conversationId, wasExpanded]);
  return (
    <>
      <BackgroundBrowserTabs />
      <OrphanedDocks />
      <UnsavedFileQuestion />
      {wasExpanded && <DockHost conversationId={conversationId} />}
    </>
  );
}
