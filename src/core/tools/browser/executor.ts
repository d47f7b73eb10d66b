import { delay } from '#shared/lib/async';
import type { BrowserTabAction } from './action.ts';
import type { BrowserControlService } from './browser-control.ts';
import { BrowserControlError } from './page-access.ts';
import { buildBrowserProbeWaitScript } from './page-scripts.ts';

const WAIT_DEFAULT_TIMEOUT_MS = 10_000;
const WAIT_MAX_TIMEOUT_MS = 60_000;
const WAIT_INTERVAL_MS = 200;

/** `signal` aborts when the agent's command ends without its reply. */
export type Call<T = unknown> = T & { conversationId: string; signal?: AbortSignal };
export type TabCall<T = unknown> = Call<T> & { tabId: string };

export type BrowserExecutor = ReturnType<typeof createBrowserPipeExecutor>;

/** One operation per route of the tool server. Each returns the fields of its reply. */
export function createBrowserPipeExecutor(control: BrowserControlService) {
  return {
    health: async () => ({ ready: true, tabs: control.tabCount() }),
    tabs: async (call: Call) => ({ tabs: control.listTabs(call.conversationId) }),
    open: (call: Call<{ url: string }>) => control.openTab(call.conversationId, call.url),
    navigate: ({ conversationId, tabId, url, waitUntil, signal }: TabCall<{ url: string; waitUntil?: string }>) =>
      control.navigate(conversationId, tabId, url, waitUntil === 'domcontentloaded' ? waitUntil : 'load', signal),
    usePage: <T>(call: TabCall, command: () => Promise<T>) => control.usePage(call.conversationId, call.tabId, command),
    state: (call: TabCall) => control.state(call.conversationId, call.tabId),
    snapshot: async (call: TabCall<{ max?: number }>) => ({
      snapshot: await control.snapshot(call.conversationId, call.tabId, call.max),
    }),
    text: ({ conversationId, tabId, ...wanted }: TabCall<{ ref?: string; selector?: string; maxChars?: number }>) =>
      control.text(conversationId, tabId, wanted),
    elementInfo: (call: TabCall<{ x: number; y: number }>) =>
      control.elementInfo(call.conversationId, call.tabId, call.x, call.y),
    act: ({ conversationId, tabId, action, signal }: TabCall<{ action: BrowserTabAction }>) =>
      control.act(conversationId, tabId, action, signal),
    screenshot: (call: TabCall) => control.screenshot(call.conversationId, call.tabId),
    async wait(call: TabCall<{ selector?: string; text?: string; timeoutMs?: number }>) {
      const { conversationId, tabId, selector, text, timeoutMs = WAIT_DEFAULT_TIMEOUT_MS, signal } = call;
      const budget = Math.min(Math.max(timeoutMs, 0), WAIT_MAX_TIMEOUT_MS);
      const deadline = Date.now() + budget;
      while (!(await control.probe(conversationId, tabId, buildBrowserProbeWaitScript({ selector, text })))) {
        if (Date.now() >= deadline) throw new BrowserControlError(`等待超时（${budget}ms）`, 'TIMEOUT');
        await delay(WAIT_INTERVAL_MS, signal);
      }
      return {};
    },
  };
}
