/*
 * Tests the dock store together with the real plug-in registry and package loader, while storage,
 * warnings, the browser and cloud downloads are simple functions in memory. The store tests call
 * setUp for a fresh set of these, drive the store through its methods and mostly compare the tab
 * strip, a list of titles with a star on the active one. The checks of plug-in declarations and
 * the shortening of titles are tested here too.
 */
import { describe, expect, test, vi } from 'vitest';
import { DOCK_MAX_TABS } from '#shared/dock/commands';
import { createDockStore } from './dock-store.ts';
import { validateDockPluginDeclaration } from './plugins/declaration.ts';
import { installDevDockPlugins } from './plugins/dev-plugins.tsx';
import { createDockPackages } from './plugins/packages.ts';
import { createDockRegistry } from './plugins/registry.ts';
import { shownTitles } from './tabs.ts';

const createPane = () => null;
const declare = (id: string, fields = {}) => ({
  schemaVersion: 1,
  id,
  version: '1.0.0',
  title: id,
  entryMenu: false,
  singleton: false,
  ...fields,
});

function setUp(stored: Record<string, unknown> = {}) {
  // Values become JSON text, so a test can pass plain data such as { 'zarn.dockPluginDisabled':
  // ['files'] }.
  const items = new Map(Object.entries(stored).map(([key, value]) => [key, JSON.stringify(value)]));
  const storage = {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
  };
  const [warn, openExternal, notifyDockTabLimit] = [vi.fn(), vi.fn(), vi.fn()];
  const registry = createDockRegistry(warn);
  const packages = createDockPackages({
    storage,
    warn,
    registerDockPlugin: registry.registerDockPlugin,
    syncPluginSkillState: () => {},
  });
  const load = (id: string, fields = {}, module = {}) =>
    packages.loadPluginPackage(declare(id, fields), { createPane, ...module }, 'builtin');
  // Paths that differ only in case belong to the same tab.
  const dedupKey = ({ path }: { path?: string }) => path?.toLowerCase() ?? '';
  load('files', { fileBindings: [{ extensions: ['.md', '.pdf'], priority: 50 }] }, { dedupKey });
  load('tree', { singleton: true });
  load('tool');
  const store = createDockStore({
    registry,
    openExternal,
    notifyDockTabLimit,
    // A URL that contains "gone" has no local copy; other URLs give the same path.
    fetchCloudFile: async (_id, url) => (url.includes('gone') ? undefined : '/downloads/a.md'),
  });
  // Throws while conversation c has no dock, so a test must open something there first.
  const tabs = () => store.getState().byConversation.c!.tabs;
  /** The titles, with a star on the active one. */
  const strip = () =>
    tabs().map(({ id, title }) => (id === store.getState().byConversation.c!.activeId ? `*${title}` : title));
  // The methods read the current state themselves, so this first snapshot stays good for calling
  // them. Its data goes stale, which is why tests read data from store.getState().
  const dock = store.getState();
  return { storage, warn, openExternal, notifyDockTabLimit, registry, packages, load, store, dock, tabs, strip };
}

// Revealing c while b is on screen only records dockCollapsed for c. The shared flag changes once
// the shown key itself is revealed.
test('a preview expands the dock of its own conversation, also if the user has gone on to another', () => {
  const { dock, store } = setUp();
  store.setState({ shownKey: 'b' });
  dock.revealPreview('c');
  expect(store.getState()).toMatchObject({ collapsed: true, byConversation: { c: { dockCollapsed: false } } });
  dock.revealPreview('b');
  expect(store.getState().collapsed).toBe(false);
});

describe('tabs', () => {
  test('a file reuses its tab, and tools are numbered', () => {
    const { dock, strip, tabs } = setUp();
    dock.openPreview('c', 'docs/a.md', 'C:\\ws\\');
    dock.addTab('c', 'tool');
    dock.addTab('c', 'tool');
    // Goes back to the first tab, whose payload takes the new spelling of the path while its title
    // stays a.md.
    dock.openFile('c', 'c:\\ws\\docs\\A.md');
    expect(strip()).toEqual(['*a.md', 'tool', 'tool 2']);
    expect(tabs()[0]!.payload).toEqual({ path: 'c:\\ws\\docs\\A.md' });
  });

  test('a terminal keeps its tab when the mounted panes are forgotten', () => {
    const { dock, store, registry, strip, tabs } = setUp();
    const terminal = { id: 'terminal', title: '终端', icon: 'terminal', entryMenu: true, singleton: false };
    registry.registerDockPlugin({ ...terminal, layout: 'tool', createPane });
    dock.openTerminal('c');
    dock.mountDockTab(tabs()[0]!.id);
    // Only the record of mounted panes is dropped; the strip and the active tab stay.
    dock.resetMountedDockTabs();
    expect([strip(), store.getState().mountedTabs]).toEqual([['*终端'], {}]);
  });

  // The strip starts with three new-tab pages. The tree fills the first in place, and opening a.md
  // from the second removes that page and adds the file at the end. Opening the tree again from
  // the last page activates the existing tab and removes the page, which leaves two tabs.
  test('a tool takes the place of the new-tab page, a file goes to the end, and a singleton stays single', () => {
    const { dock, strip, tabs } = setUp();
    dock.openNewTab('c');
    dock.openNewTab('c');
    dock.openNewTab('c');
    dock.setActive('c', tabs()[0]!.id);
    dock.openEntryTab('c', 'tree');
    dock.setActive('c', tabs()[1]!.id);
    dock.openFile('c', 'a.md');
    expect(strip()).toEqual(['tree', '新建标签页', '*a.md']);
    dock.setActive('c', tabs()[1]!.id);
    dock.openEntryTab('c', 'tree');
    expect(strip()).toEqual(['*tree', 'a.md']);
  });

  // In the first case c closes and its left neighbour b becomes active. In the third c stays open,
  // so the requested d is ignored. In the fourth c closes and d is requested, so d wins over a.
  test.each([
    { close: [2], expected: ['a', '*b', 'd'] },
    { close: [0, 2], expected: ['*b', 'd'] },
    { close: [0], activate: 3, expected: ['b', '*c', 'd'] },
    { close: [1, 2], activate: 3, expected: ['a', '*d'] },
    { close: [0, 1, 2, 3], expected: [] },
  ])('closing $close while the third is active leaves $expected', ({ close, activate = -1, expected }) => {
    // Without `activate`, ids[-1] is undefined, so no particular tab is requested. All four tabs
    // are mounted first, so that the last check shows that closing a tab drops its mounted record
    // too.
    const { dock, strip, tabs, store } = setUp();
    for (const name of 'abcd') dock.openFile('c', name);
    const ids = tabs().map(({ id }) => id);
    for (const id of ids) dock.mountDockTab(id);
    dock.setActive('c', ids[2]!);
    dock.closeTabs(
      'c',
      close.map((index) => ids[index]!),
      ids[activate],
    );
    expect(strip()).toEqual(expected);
    expect(Object.keys(store.getState().mountedTabs)).toEqual(tabs().map(({ id }) => id));
  });

  // The state is compared by identity. Zustand's set makes a new state object even if the values
  // are equal, so these calls must not reach set at all. The title of 300 characters is cut to
  // 200, and the same update must still count as unchanged after that. No browser plug-in is
  // loaded, so the web address goes to openExternal.
  test('the limit, unchanged page data and a web address leave the state alone', () => {
    const { dock, store, tabs, notifyDockTabLimit, openExternal } = setUp();
    for (let count = 0; count < DOCK_MAX_TABS; count += 1) dock.addTab('c', 'tool');
    const meta = { title: '题'.repeat(300), iconUrl: 'i.png', url: 'https://a.test/' };
    dock.updateTabMeta('c', tabs()[0]!.id, meta);
    const before = store.getState();
    dock.addTab('c', 'tool');
    dock.updateTabMeta('c', tabs()[0]!.id, meta);
    dock.openPreview('c', 'https://a.test/');
    dock.closeTab('other', 'none');
    expect(store.getState()).toBe(before);
    expect(tabs()[0]!.title).toHaveLength(200);
    expect(notifyDockTabLimit.mock.calls).toEqual([[DOCK_MAX_TABS]]);
    expect(openExternal.mock.calls).toEqual([['https://a.test/']]);
  });
});

describe('plug-ins', () => {
  // Loading succeeds in all four cases, but pdf gets the file only if it is listed as enabled and
  // not as disabled. In the last case files is off and pdf isn't enabled, so there is no handler.
  test.each([
    [{}, 'files'],
    [{ 'zarn.dockPluginEnabled': ['pdf'] }, 'pdf'],
    [{ 'zarn.dockPluginEnabled': ['pdf'], 'zarn.dockPluginDisabled': ['pdf'] }, 'files'],
    [{ 'zarn.dockPluginDisabled': ['files'] }, null],
  ])('with %j a PDF opens in %s', (stored, pluginId) => {
    const { load, registry } = setUp(stored);
    expect(load('pdf', { fileBindings: [{ extensions: ['.pdf'] }] })).toBe(true);
    expect(registry.resolveFileHandlerPluginId('PDF')).toBe(pluginId);
  });

  // There is one expected entry for each fault, so a field can occur twice: two of the three
  // extensions in binding 0 are refused. Of the skill folders only tools/x passes, since the
  // others climb up, name a drive or start with a slash.
  test.each([
    [{ id: 'Git' }, ['id']],
    [{ id: 'newtab', version: '1.2' }, ['id', 'version']],
    [
      { fileBindings: [{ extensions: ['md', '.md', '.MD'] }, null] },
      [0, 0, 1].map((i) => `fileBindings[${i}].extensions`),
    ],
    [
      { skills: ['tools/x', '../x', 'C:/x', '/x', '\\x'].map((dir) => ({ dir, slug: 's' })) },
      [1, 2, 3, 4].map((i) => `skills[${i}].dir`),
    ],
  ])('%j is refused', (fields, expected) => {
    const result = validateDockPluginDeclaration(declare('sound', fields));
    // An accepted declaration gives false instead of a list, so it fails the comparison as well.
    expect(!result.ok && result.issues.map(({ field }) => field)).toEqual(expected);
  });

  test('a developer plug-in gets its files, but cannot replace a built-in one', () => {
    // The null entry and the bad id don't keep the later entries from loading. The notes plug-in
    // names no priority and gets 100, which puts it ahead of the 50 of files.
    const entries = [
      null,
      { id: 'Bad' },
      { id: 'tool', title: '假的' },
      { id: 'notes', fileBindings: [{ extensions: ['.md'] }] },
    ];
    const { storage, packages, registry, warn } = setUp({ 'zarn.dockDevPlugins': entries });
    installDevDockPlugins(storage, packages);
    expect(registry.getDockPlugin('tool')?.title).toBe('tool');
    expect(registry.resolveFileHandler('.md')).toEqual({ pluginId: 'notes', priority: 100 });
    expect(warn).toHaveBeenCalledWith(expect.stringContaining('[Bad] id: 非法 id："Bad"'));
  });
});

test('a cloud file opens from its local copy and never in the browser', async () => {
  const { dock, store, strip, openExternal } = setUp();
  const page = 'https://code.test/blob/README.md';
  for (const url of ['https://files.test/gone.md?sign=1', 'https://files.test/a.md?sign=1', page])
    dock.openPreview('c', url);
  // The calls above return before the local copy is known. The dock of c appears only when a.md
  // opens, because the failed file opens no tab and the page goes to the browser.
  await expect.poll(() => store.getState().byConversation.c).toBeTruthy();
  expect(strip()).toEqual(['*a.md']);
  // By then the user may have gone to another conversation.
  expect(store.getState().collapsed).toBe(true);
  expect(openExternal.mock.calls).toEqual([[page]]);
});

// The parent folder 2025 doesn't tell the first two files apart, so their titles reach one level
// higher. In the second case 2025 marks one file, and the other keeps its bare name.
test('tabs of files with the same name show the folders that tell them apart', () => {
  const titlesOf = (...paths: string[]) =>
    shownTitles(
      paths.map((path) => ({ id: path, pluginId: 'files', title: path.split(/[\\/]/).at(-1)!, payload: { path } })),
    );
  expect(titlesOf('/w/甲/2025/合同.docx', '/w/乙/2025/合同.docx', '/w/甲/2025/信.docx')).toEqual([
    '甲/2025/合同.docx',
    '乙/2025/合同.docx',
    '信.docx',
  ]);
  expect(titlesOf('D:\\w\\薪酬.xlsx', 'D:\\w\\2025\\薪酬.xlsx')).toEqual(['薪酬.xlsx', '2025/薪酬.xlsx']);
});
