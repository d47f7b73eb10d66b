/*
 * Passes the tabs and the collapsed flag to the window bridge whenever either changes, so that
 * restoreDockState can bring them back. Mounted panes and counters aren't kept.
 */
import { zarn } from '../bridge/zarn.ts';
import type { DockState } from './dock-store.ts';
import { useDockStore } from './index.ts';

type KeptState = Pick<DockState, 'byConversation' | 'collapsed'>;

useDockStore.subscribe(({ byConversation, collapsed }, before) => {
  // The store replaces byConversation instead of altering it, so comparing identity is enough.
  if (byConversation === before.byConversation && collapsed === before.collapsed) return;
  zarn.window.keepDockState(JSON.stringify({ byConversation, collapsed } satisfies KeptState)).catch(() => undefined);
});

/** Brings back the tabs of a window that was closed to the tray. */
export async function restoreDockState(): Promise<void> {
  const json = await zarn.window.takeDockState().catch(() => null);
  if (json) useDockStore.setState(JSON.parse(json) as KeptState);
}
