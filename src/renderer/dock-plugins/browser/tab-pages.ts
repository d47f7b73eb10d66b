/*
 * Keeps one running web page for each browser tab, in a map outside React. Commands go to the page
 * through a link, and its events come back through `readPageEvent`, which splits them into the
 * page's store and the dock tab's meta. The link is opened by the first navigation and dropped
 * when the page crashes, while the store stays, so a later navigation can open a new link. A
 * subscription to the dock closes the pages whose tabs are gone.
 */
import { createStore } from 'zustand';
import { browserWebviewPartitionKey, previewWebviewPartition } from '#shared/browser/partitions';
import { isAgentVisibleConversationKey } from '#shared/dock/commands';
import { zarn } from '../../bridge/zarn.ts';
import { useDockStore } from '../../dock/index.ts';
import { isPageTab } from '../../dock/pane.ts';
import { type PageLink, openPageLink } from '../../embedded/page-link.ts';
import { holdUnsavedTab } from '../../store/unsaved-tabs.ts';
import { BLANK_PAGE, type PageState, readPageEvent } from './page-state.ts';

/** The size of a page that no pane has shown yet. */
const UNSEEN_VIEW = { type: 'view', width: 1024, height: 768, colorScheme: 'light' } as const;

interface TabPageState extends PageState {
  /**
   * Undefined before the first navigation and after a crash or a close.
   */
  link?: PageLink;
  /** Grows whenever the page starts to load another document. */
  loads: number;
}

export type TabPage = ReturnType<typeof createTabPage>;

function createTabPage(tabId: string, conversationId: string) {
  const store = createStore<TabPageState>(() => ({ ...BLANK_PAGE, loads: 0 }));
  const { getState, setState } = store;
  const { updateTabMeta } = useDockStore.getState();
  let title = '';
  // Replaced once the page reports an edit. Until then there is nothing to release.
  let releaseChanges = () => {};

  // Also runs when the page has crashed. Clearing `link` is what makes the next `go` or `navigate`
  // open a new page instead of sending to a closed one.
  function close(): void {
    releaseChanges();
    getState().link?.close();
    setState({ link: undefined });
  }

  // A failure is only logged, since the user can go on with the page without the agent.
  async function register(pageId: number): Promise<void> {
    if (!isAgentVisibleConversationKey(conversationId)) return;
    const result = await zarn.browser.registerTab(tabId, pageId, conversationId);
    if (!result.ok) await zarn.log.write('warn', `[browser] 页签登记失败(tabId=${tabId}): ${result.error}`);
  }

  function open(): PageLink {
    const link = openPageLink(previewWebviewPartition(browserWebviewPartitionKey(conversationId)), (event) => {
      // The state from before the event is needed: "finish" gives "loaded" only if the status is
      // still "loading", so a failure isn't covered up.
      const { state, meta } = readPageEvent(event, getState());
      if (state) setState(state);
      if (meta) updateTabMeta(conversationId, tabId, meta);
      // These effects come on top of the state change above. For "gone", the store first gets its
      // status, and then the link is closed.
      if (event.type === 'start') setState({ loads: getState().loads + 1 });
      else if (event.type === 'meta') title = event.title;
      else if (event.type === 'edited')
        releaseChanges = holdUnsavedTab(tabId, { name: title || '网页', hasChanges: link.hasChanges });
      else if (event.type === 'document') releaseChanges();
      else if (event.type === 'attached') register(event.pageId).catch(() => undefined);
      else if (event.type === 'gone') close();
    });
    // No pane may be there yet to tell the page its size, so it starts hidden with a fixed one.
    link.send({ type: 'visible', isVisible: false });
    link.send(UNSEEN_VIEW);
    setState({ link, status: 'loading' });
    return link;
  }

  function navigate(url: string): void {
    const { link, url: shown } = getState();
    // `shown` was read before this line, so the comparison below is with the former address.
    setState({ url });
    updateTabMeta(conversationId, tabId, { url });
    // Loading an address with a fragment again would only scroll.
    if (link && url === shown && url.includes('#')) go(0);
    else (link ?? open()).send({ type: 'navigate', url });
  }

  /** Moves through the history. 0 reloads, and also brings back a page that has crashed. */
  function go(offset: number): void {
    // Without a link, `navigate` opens one and doesn't come back here, so the two can't call each
    // other endlessly.
    const { link, url, wasPosted } = getState();
    if (!link) navigate(url);
    else if (offset === 0 && wasPosted) setState({ dialog: { kind: 'resend' } });
    else link.send({ type: 'go', offset });
  }

  function answer(isAccepted: boolean, text?: string): void {
    const { link, dialog } = getState();
    // The page's own dialog stays in the store until an event of the page removes it.
    if (dialog?.kind !== 'resend') return link?.send({ type: 'answerDialog', isAccepted, text });
    setState({ dialog: undefined });
    // Sent directly, because `go(0)` would see `wasPosted` and ask again.
    if (isAccepted) link?.send({ type: 'go', offset: 0 });
  }

  return { store, conversationId, navigate, go, answer, close };
}

/** A page belongs to its tab and not to a pane, so it keeps running whether or not the dock shows it. */
const pages = new Map<string, TabPage>();

/** Returns the tab's page. A new one loads `initialUrl`. */
export function tabPageOf(tabId: string, conversationId: string, initialUrl: string | undefined): TabPage {
  // `initialUrl` has no effect on a known tab, so drawing the pane again doesn't reload its page.
  const known = pages.get(tabId);
  if (known) return known;
  const page = createTabPage(tabId, conversationId);
  pages.set(tabId, page);
  if (initialUrl) page.navigate(initialUrl);
  return page;
}

export function closeTabPage(tabId: string): void {
  const page = pages.get(tabId);
  pages.delete(tabId);
  page?.close();
}

useDockStore.subscribe(({ byConversation }) => {
  // A Map may lose entries while it is being iterated. Tabs that `isPageTab` accepts are kept
  // without a look at the conversation's tabs.
  for (const [tabId, page] of pages) {
    const isOpen = isPageTab(tabId) || byConversation[page.conversationId]?.tabs.some(({ id }) => id === tabId);
    if (!isOpen) closeTabPage(tabId);
  }
});

zarn.browser.onTabUpdated(({ tabId, controlledByAgent }) => pages.get(tabId)?.store.setState({ controlledByAgent }));
