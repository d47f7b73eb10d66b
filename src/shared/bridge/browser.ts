import type { BrowserTabUpdate, TabRegistration } from '../browser/tabs.ts';
import { operation, push } from './define.ts';

export const browser = {
  /** Lets the agent of that conversation operate the embedded page of a dock tab. */
  registerTab: operation<(tabId: string, pageId: number, conversationId: string) => Promise<TabRegistration>>(),

  /** The agent asks for a new tab. */
  openTab: push<{ url: string; conversationId: string }>(),
  tabUpdated: push<BrowserTabUpdate>(),
};
