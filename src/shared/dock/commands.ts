/** What the dock's tool server and the window exchange. */

import { type Fields, fieldsOf, isFields } from '../lib/fields.ts';

export const DOCK_ERROR = {
  PROXY_UNAVAILABLE: 'DOCK_PROXY_UNAVAILABLE',
  NO_SUCH_TAB: 'NO_SUCH_TAB',
  STALE_REF: 'STALE_REF',
  VALUE_MISMATCH: 'VALUE_MISMATCH',
  WRONG_CONVERSATION: 'TAB_WRONG_CONVERSATION',
  PLUGIN_UNAVAILABLE: 'PLUGIN_UNAVAILABLE',
  UI_NOT_READY: 'DOCK_UI_NOT_READY',
  NO_RUNTIME: 'DOCK_NO_RUNTIME',
} as const;

/** How many tabs a conversation can have in the dock. */
export const DOCK_MAX_TABS = 20;

/** These address a tab by its id, whatever its plug-in. */
export const GENERIC_DOCK_SURFACES: readonly string[] = ['tab', 'editor'];

const HIDDEN_CONVERSATION_KEYS: readonly string[] = ['none', '__cron__'];

export function isAgentVisibleConversationKey(key: string): boolean {
  return key.trim() !== '' && !HIDDEN_CONVERSATION_KEYS.includes(key.trim());
}

export interface DockCommandRequest {
  requestId: string;
  surface: string;
  command: string;
  args?: Fields;
  tabId?: string;
  conversationId: string;
}

export type DockCommandResponse =
  | { ok: true; requestId: string; result: object }
  | { ok: false; requestId: string; error: { code: string; message: string; hint?: string } };

export interface DockCommandEntry {
  surface: string;
  name: string;
  /** The arguments of a "mutate" command are audited. */
  tier: 'read' | 'view' | 'mutate';
  description?: string;
  /** Describes each argument. */
  args?: Record<string, string>;
}

export interface DockTabEntry {
  tabId: string;
  pluginId: string;
  title: string;
  active: boolean;
  conversationId: string;
  /** The file that the tab shows. */
  path?: string;
  /** The web page that the tab shows. */
  url?: string;
}

export interface DockRegistryReport {
  catalogRevision: number;
  catalog: DockCommandEntry[];
  tabs: DockTabEntry[];
}

const areFilled = (...values: unknown[]) => values.every((value) => typeof value === 'string' && value !== '');

export function isDockCommandRequest(value: unknown): value is DockCommandRequest {
  const { requestId, surface, command, conversationId, tabId, args } = fieldsOf(value);
  return (
    areFilled(requestId, surface, command, conversationId) &&
    (tabId === undefined || areFilled(tabId)) &&
    (args === undefined || isFields(args))
  );
}

export function isDockCommandResponse(value: unknown): value is DockCommandResponse {
  const { ok, requestId, result, error } = fieldsOf(value);
  if (!areFilled(requestId)) return false;
  if (ok === true) return isFields(result);
  const { code, message, hint = '' } = fieldsOf(error);
  return ok === false && [code, message, hint].every((text) => typeof text === 'string');
}

export function isDockRegistryReport(value: unknown): value is DockRegistryReport {
  const { catalogRevision, catalog, tabs } = fieldsOf(value);
  const isListOf = (list: unknown, test: (entry: Fields) => boolean) =>
    Array.isArray(list) && list.map(fieldsOf).every(test);
  return (
    Number.isFinite(catalogRevision) &&
    isListOf(catalog, ({ surface, name, tier }) => areFilled(surface, name, tier)) &&
    isListOf(
      tabs,
      ({ tabId, pluginId, conversationId, title, active }) =>
        areFilled(tabId, pluginId, conversationId) && typeof title === 'string' && typeof active === 'boolean',
    )
  );
}
