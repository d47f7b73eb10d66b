/*
 * Lists the built-in panes of the dock and registers them at startup. Each package pairs a
 * declaration with a module that creates the pane; `viewer` and `editor` build such pairs for file
 * types, and the other entries are written out. `installDockPlugins` registers the host panes
 * first, then the packages in the order of the list, and the development plug-ins last. The code
 * of a pane sits behind a dynamic import within `lazyComponent`, so listing it here doesn't import
 * it.
 */
import { extensionsWhere, type FileType } from '#shared/files/preview-kinds';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { builtinDockBindingExtensions } from '#shared/files/preview-targets';
import { artifactKey } from '../artifacts/artifact-paths.ts';
import { dockPackages, dockRegistry, dockTabPayloadString } from '../dock/index.ts';
import type { DockTabPayload } from '../dock/pane.ts';
import type { DockPluginDeclaration } from '../dock/plugins/declaration.ts';
import { installDevDockPlugins } from '../dock/plugins/dev-plugins.tsx';
import { DOCK_NEW_TAB_ID, DOCK_TERMINAL_ID, type DockPluginModule } from '../dock/plugins/registry.ts';
import { lazyComponent } from '../ui/lazy-component.ts';

type Pane = DockPluginModule['createPane'];
type DockPackage = [DockPluginDeclaration, DockPluginModule];

/**
 * An empty string stands for a missing path, so the callers below need no check of their own.
 */
const pathOf = (payload: DockTabPayload) => dockTabPayloadString(payload, 'path') ?? '';

/**
 * The bases are spread first in an entry, so that the entry's own fields win: "git" replaces the
 * version, and "browser" turns `singleton` off to allow several tabs.
 */
const DECLARED = { schemaVersion: 1, version: '1.0.0', layout: 'preview' } as const;
const TOOL = { ...DECLARED, entryMenu: true, singleton: true };
/** Higher than that of every viewer. */
const EDITOR_PRIORITY = 150;
/**
 * Belongs to a file, so it is not offered in the menu and may be open several times.
 */
const VIEWER = { ...DECLARED, entryMenu: false, singleton: false };

/**
 * Shared by the file tabs and the browser, which can show a local file too.
 */
const tabBarActions = lazyComponent(async () => (await import('./files/file-tab-bar-actions.tsx')).FileTabBarActions);

/** What the plug-ins with one tab per file have in common. */
const FILE_TABS = {
  // Built from the path alone, so the same file gives the same key whatever else the payload
  // holds.
  dedupKey: (payload: DockTabPayload) => artifactKey(pathOf(payload)),
  // `||` and not `??`, because a missing path leads to an empty name and not to undefined.
  tabTitle: (payload: DockTabPayload) => fileNameFromPath(pathOf(payload)) || '打开文件',
  tabBarActions,
};

/**
 * Builds a package that is bound to file extensions. Without `priority`, the binding carries
 * undefined and leaves the rank to the registry.
 */
function viewer(
  id: string,
  title: string,
  extensions: string[],
  load: () => Promise<Pane>,
  priority?: number,
): DockPackage {
  return [
    { ...VIEWER, id, title, fileBindings: [{ extensions, priority }] },
    { ...FILE_TABS, createPane: lazyComponent(load) },
  ];
}

/**
 * The id has two uses: it names the plug-in and selects the file types whose `editor` field equals
 * it. It must therefore match the table of file types, or the editor is bound to no extension.
 * With 150 against the 50 of "files", an editor ranks above the general preview for a type that
 * both can open.
 */
function editor(id: NonNullable<FileType['editor']>, title: string, load: () => Promise<Pane>): DockPackage {
  const extensions = extensionsWhere((type) => type.editor === id);
  return viewer(id, title, extensions, load, EDITOR_PRIORITY);
}

/**
 * Takes the extensions from the table of file types, so a type added there reaches its viewer
 * without a change here. The "excel" entry adds ".csv" by hand to what this returns for "xlsx".
 */
const shownBy = (name: FileType['viewer']) => extensionsWhere((type) => type.viewer === name);

/** In loading order, which decides between file bindings of equal priority. */
const PACKAGES: DockPackage[] = [
  [
    { ...TOOL, id: 'project-files', title: '工作空间文件', viewLabel: '工作空间文件', icon: 'project-files' },
    {
      createPane: lazyComponent(async () => (await import('./project-files/project-files-pane.tsx')).ProjectFilesPane),
    },
  ],
  [
    { ...VIEWER, id: 'files', title: '文件预览' },
    {
      ...FILE_TABS,
      id: 'files',
      createPane: lazyComponent(async () => (await import('./files/files-pane.tsx')).FilesPane),
      fileBindings: [{ extensions: builtinDockBindingExtensions(), priority: 50, label: 'PelvoDevu 内置预览' }],
    },
  ],
  [
    {
      ...TOOL,
      id: 'git',
      version: '2.0.0',
      title: '代码审查',
      viewLabel: '代码审查',
      icon: 'git',
      agentCommands: ['git.status'],
    },
    { createPane: lazyComponent(async () => (await import('../review/code-review-pane.tsx')).CodeReviewPane) },
  ],
  [
    {
      ...TOOL,
      id: 'browser',
      title: '浏览器',
      viewLabel: '浏览器',
      singleton: false,
      skills: [{ dir: 'skills/in-app-browser', slug: 'in-app-browser' }],
    },
    {
      tabBarActions,
      createPane: lazyComponent(async () => (await import('./browser/browser-pane.tsx')).BrowserPreviewPane),
    },
  ],
  viewer('pdf', 'PDF 预览', shownBy('pdf'), async () => (await import('../previews/panes/pdf-pane.tsx')).PdfPane),
  viewer('word', '文档预览', shownBy('docx'), async () => (await import('../previews/panes/word-pane.tsx')).WordPane),
  viewer(
    'excel',
    '表格预览',
    [...shownBy('xlsx'), '.csv'],
    async () => (await import('../previews/panes/excel-pane.tsx')).ExcelPane,
  ),
  viewer(
    'pptx',
    '演示文稿预览',
    shownBy('pptx'),
    async () => (await import('../previews/panes/pptx-pane.tsx')).PptxPane,
  ),
  editor(
    'word-editor',
    '文档编辑器',
    async () => (await import('../editors/word/word-editor-pane.tsx')).WordEditorPane,
  ),
  editor(
    'sheet-editor',
    '表格编辑器',
    async () => (await import('../editors/sheet/sheet-editor-pane.tsx')).SheetEditorPane,
  ),
  editor(
    'ppt-editor',
    '演示文稿编辑器',
    async () => (await import('../editors/slides/pane/ppt-editor-pane.tsx')).PptEditorPane,
  ),
];

/**
 * Must keep the order of `PACKAGES`, since that order settles ties between bindings.
 */
export function installDockPlugins(): void {
  installHostPanes();
  for (const [declaration, module] of PACKAGES) dockPackages.loadPluginPackage(declaration, module, 'builtin');
  installDevDockPlugins(localStorage, dockPackages);
}

/** These have reserved ids and no package, so the user can't switch them off. */
function installHostPanes(): void {
  // Goes straight to the registry instead of through `dockPackages`. The id also serves as the
  // name of the icon.
  const register = (id: string, title: string, entryMenu: boolean, load: () => Promise<Pane>) =>
    dockRegistry.registerDockPlugin({
      id,
      title,
      icon: id,
      entryMenu,
      singleton: false,
      layout: 'tool',
      createPane: lazyComponent(load),
    });
  // Not in the entry menu, unlike the terminal below.
  register(
    DOCK_NEW_TAB_ID,
    '新建标签页',
    false,
    async () => (await import('../dock/view/new-tab-pane.tsx')).NewTabPane,
  );
  register(DOCK_TERMINAL_ID, '终端', true, async () => (await import('./terminal/terminal-pane.tsx')).TerminalPane);
}
