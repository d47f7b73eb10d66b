import { stringOf } from '#shared/lib/fields';
import type { DockArtifact } from '../artifacts/artifacts.ts';

export type DockTabPayload = Readonly<Record<string, unknown>>;

/** The local folder that tools such as the file tree and the terminal work in. */
export interface DockWorkspace {
  unavailableReason?: string;
  loading: boolean;
  hostPath?: string;
  workspaceId?: string;
}

/** What the host of a pane provides. It always describes the conversation that owns the tab. */
export interface DockPaneContext {
  conversationId?: string;
  fullscreen: boolean;
  workspace: DockWorkspace;
  artifacts: readonly DockArtifact[];
  hostPath?: string;
  workspaceId?: string;
  openPreview(target: string, hostPath?: string): void;
  openEntry(pluginId: string): void;
  /** Opens a linked file in a host other than the workspace dock. */
  openPath?: (target: { kind: 'file' | 'directory'; absolutePath: string }) => void;
  /** False if the host has no chat input that could take a comment. */
  commentable?: boolean;
}

/** A pane fills a flex column, and stays mounted while its tab is hidden. */
export interface DockPaneProps {
  tabId: string;
  payload: DockTabPayload;
  /** Whether the user can see the pane. */
  active: boolean;
  ctx: DockPaneContext;
}

/** Starts the id of a tab that a page hosts. Such a tab is not in the dock's store, and ends with its page. */
export const PAGE_TAB_PREFIX = 'page:';

export const isPageTab = (tabId: string) => tabId.startsWith(PAGE_TAB_PREFIX);

export function dockTabPayloadString(payload: DockTabPayload, field: string): string | undefined {
  return stringOf(payload[field]);
}
