import { useEffect } from 'react';
import { isAgentVisibleConversationKey } from '#shared/dock/commands';
import { zarn } from '../../bridge/zarn.ts';
import { isTypingInPane } from '../../dock/agent/typing.ts';
import { dockKeyOf, dockPackages, dockTabPayloadString, useDockStore } from '../../dock/index.ts';

/** Opens the tabs that the agent asks for. The dock expands only for the conversation on screen. */
export function useAgentOpenTabListener(shownConversationId: string | undefined): void {
  useEffect(
    () =>
      zarn.browser.onOpenTab(({ url, conversationId }) => {
        const { byConversation, setActive, setCollapsed, bumpAgentOpen, openBrowser } = useDockStore.getState();
        const activeKey = dockKeyOf(shownConversationId);
        const key = conversationId.trim() || activeKey;
        if (key === activeKey) {
          setCollapsed(false);
          bumpAgentOpen();
        }
        openBrowser(key, url);
        // The agent doesn't need the tab in front.
        if (key === activeKey && isTypingInPane()) setActive(key, byConversation[key]?.activeId ?? '');
      }),
    [shownConversationId],
  );
}

function listAgentTabs() {
  return Object.entries(useDockStore.getState().byConversation)
    .filter(([key]) => isAgentVisibleConversationKey(key))
    .flatMap(([key, { tabs }]) => tabs.filter(({ pluginId }) => pluginId === 'browser').map((tab) => ({ key, tab })));
}

async function startPages(): Promise<void> {
  if (listAgentTabs().length === 0 || !dockPackages.isPluginActive('browser')) return;
  const { tabPageOf } = await import('./tab-pages.ts');
  for (const { key, tab } of listAgentTabs()) tabPageOf(tab.id, key, dockTabPayloadString(tab.payload, 'url'));
}

/** Runs the pages of the tabs that no pane has shown, so that the agent can operate them. */
export function BackgroundBrowserTabs(): null {
  useEffect(() => {
    void startPages();
    return useDockStore.subscribe((now, before) => {
      if (now.byConversation !== before.byConversation) void startPages();
    });
  }, []);
  return null;
}
