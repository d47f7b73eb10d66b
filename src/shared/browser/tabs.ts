/** Announces a navigation of a browser tab, or that the agent has started or stopped operating it. */
export interface BrowserTabUpdate {
  tabId: string;
  url?: string;
  title?: string;
  generation?: number;
  controlledByAgent: boolean;
}

export type TabRegistration = { ok: true } | { ok: false; error: string };
