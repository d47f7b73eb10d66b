/*
 * Reads a JSON array of partial declarations from the page's storage, fills in defaults and hands
 * each usable entry to the package loader on the `dev` track. No code comes with such an entry, so
 * a small module is built for it whose pane prints the payload as JSON. The loader still validates
 * the completed declaration.
 */
import type { PageStorage } from '../../store/page-storage.ts';
import { type DockPaneProps, dockTabPayloadString } from '../pane.ts';
import type { DockPluginDeclaration } from './declaration.ts';
import type { DockPackages } from './packages.ts';
import type { DockPluginModule } from './registry.ts';

const DEV_PLUGINS_KEY = 'zarn.dockDevPlugins';

/** Loads declarations from the page's storage, so that a developer can try file bindings and tabs without code. */
export function installDevDockPlugins(storage: PageStorage, { loadPluginPackage }: DockPackages): void {
  // One failure ends the whole loop, but entries loaded before it stay loaded and the caller goes
  // on after a warning.
  try {
    // A missing key is read as JSON `null`, which isn't an array, so nothing happens and nothing
    // is logged.
    const entries: unknown = JSON.parse(storage.getItem(DEV_PLUGINS_KEY) ?? 'null');
    if (!Array.isArray(entries)) return;
    for (const entry of entries as (Partial<DockPluginDeclaration> | null)[]) {
      if (typeof entry?.id !== 'string' || !entry.id.trim()) continue;
      const declaration: DockPluginDeclaration = {
        schemaVersion: 1,
        id: entry.id,
        version: entry.version ?? '0.0.1-dev',
        title: entry.title ?? entry.id,
        entryMenu: entry.entryMenu ?? false,
        singleton: entry.singleton ?? false,
        layout: entry.layout,
        fileBindings: entry.fileBindings,
      };
      loadPluginPackage(declaration, devModule(declaration), 'dev');
    }
  } catch (error) {
    console.warn('[dock-plugins] dev 插件装载失败:', error);
  }
}

function devModule(declaration: DockPluginDeclaration): DockPluginModule {
  return {
    id: declaration.id,
    createPane: createDeclarationPlaceholderPane(declaration),
    // `C:\docs\a.txt` gives `a.txt`. A path that ends in a separator gives an empty name, so `||`
    // falls back to the title.
    tabTitle: (payload) => dockTabPayloadString(payload, 'path')?.split(/[\\/]/).at(-1) || declaration.title,
    // `C:\A.txt` and `c:/a.txt` get the same key and share a tab. Without a path the key is empty,
    // which matches no tab.
    dedupKey: (payload) => dockTabPayloadString(payload, 'path')?.replaceAll('\\', '/').toLowerCase() ?? '',
  };
}

function createDeclarationPlaceholderPane({ id, version, title }: DockPluginDeclaration) {
  return ({ payload }: DockPaneProps) => (
    <pre style={{ padding: 16, overflow: 'auto', fontFamily: 'var(--mono)', whiteSpace: 'pre-wrap' }}>
      {`[${title}] 纯声明插件（${id}@${version}）\n\n${JSON.stringify(payload, null, 2)}`}
    </pre>
  );
}
