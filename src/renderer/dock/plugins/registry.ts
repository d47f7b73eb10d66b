import type { ComponentType } from 'react';
import type { DockPaneProps, DockTabPayload } from '../pane.ts';
import type { DockFileBinding, DockLayout } from './declaration.ts';

export const DOCK_NEW_TAB_ID = 'newtab';
export const DOCK_TERMINAL_ID = 'terminal';
export const DOCK_FILES_PLUGIN_ID = 'files';

const DEFAULT_PRIORITY = 100;

/** The behaviour of a plug-in. Its members override those of the declaration. */
export interface DockPluginModule {
  id?: string;
  /** Use `lazy`, so that the pane's code loads with its first tab. */
  createPane: ComponentType<DockPaneProps>;
  tabTitle?(payload: DockTabPayload): string;
  /** Opening a payload with the non-empty key of an existing tab activates that tab. */
  dedupKey?(payload: DockTabPayload): string;
  /** Buttons in the tab strip while a tab of the plug-in is active. */
  tabBarActions?: ComponentType<DockPaneProps>;
  fileBindings?: DockFileBinding[];
}

export interface DockPluginManifest extends DockPluginModule {
  id: string;
  title: string;
  icon: string;
  entryMenu: boolean;
  singleton: boolean;
  layout: DockLayout;
  viewLabel?: string;
}

export type DockRegistry = ReturnType<typeof createDockRegistry>;

export function createDockRegistry(warn: (message: string) => void) {
  const plugins = new Map<string, DockPluginManifest>();
  const declaredExtensions = new Map<string, string>();
  let catalogRevision = 0;

  function bumpCatalogRevision(): void {
    catalogRevision += 1;
  }

  /** The first registration of an id wins. */
  function registerDockPlugin(manifest: DockPluginManifest): void {
    const { id, fileBindings = [] } = manifest;
    if (plugins.has(id)) return;
    plugins.set(id, manifest);
    bumpCatalogRevision();
    for (const declared of fileBindings.flatMap(({ extensions }) => extensions)) {
      const extension = declared.toLowerCase();
      const first = declaredExtensions.get(extension) ?? id;
      if (first === id) declaredExtensions.set(extension, id);
      else warn(`[dock-plugins] 文件后缀 ${extension} 被多个插件声明（${first} 与 ${id}），按 priority 解析`);
    }
  }

  /** The highest priority wins, and among equals the plug-in that registered first. */
  function resolveFileHandler(extension: string): { pluginId: string; priority: number } | null {
    const wanted = extension.replace(/^\.?/, '.').toLowerCase();
    if (wanted === '.') return null;
    let best = null;
    for (const { id, fileBindings = [] } of plugins.values()) {
      for (const { extensions, priority = DEFAULT_PRIORITY } of fileBindings) {
        const matches = extensions.some((each) => each.toLowerCase() === wanted);
        if (matches && (!best || priority > best.priority)) best = { pluginId: id, priority };
      }
    }
    return best;
  }

  return {
    registerDockPlugin,
    getDockPlugin: (id: string) => plugins.get(id),
    listEntryPlugins: () => [...plugins.values()].filter(({ entryMenu }) => entryMenu),
    resolveFileHandler,
    resolveFileHandlerPluginId: (extension: string) => resolveFileHandler(extension)?.pluginId ?? null,
    bumpCatalogRevision,
    getCatalogRevision: () => catalogRevision,
  };
}
