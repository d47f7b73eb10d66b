/*
 * Turns the dock's state into the report of commands and open tabs for the agent. The tabs of the
 * visible conversations go into one flat list without new-tab pages, and each entry carries its
 * conversation's key. An entry's `active` is relative to its own conversation, so several entries
 * can be active at once.
 */
import { type DockRegistryReport, type DockTabEntry, isAgentVisibleConversationKey } from '#shared/dock/commands';
import type { DockState } from '../dock-store.ts';
import { dockTabPayloadString } from '../pane.ts';
import { DOCK_NEW_TAB_ID } from '../plugins/registry.ts';
import { BUILTIN_DOCK_COMMANDS } from './catalog.ts';

type Docks = DockState['byConversation'];

/** The tabs that the agent may see. */
export function buildTabsSnapshot(byConversation: Docks): DockTabEntry[] {
  return Object.entries(byConversation)
    .filter(([key]) => isAgentVisibleConversationKey(key))
    .flatMap(([conversationId, { tabs, activeId }]) =>
      tabs
        .filter(({ pluginId }) => pluginId !== DOCK_NEW_TAB_ID)
        .map(({ id, pluginId, title, payload }) => ({
          tabId: id,
          pluginId,
          title,
          active: id === activeId,
          conversationId,
          path: dockTabPayloadString(payload, 'path'),
          ...(pluginId === 'browser' && { url: dockTabPayloadString(payload, 'url') }),
        })),
    );
}

/**
 * The catalog is copied, so changes to the report's array don't reach the shared list.
 */
export function buildReport(byConversation: Docks, catalogRevision: number): DockRegistryReport {
  return { catalogRevision, catalog: [...BUILTIN_DOCK_COMMANDS], tabs: buildTabsSnapshot(byConversation) };
}
