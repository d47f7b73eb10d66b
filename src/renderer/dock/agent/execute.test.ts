import { expect, onTestFinished, test, vi } from 'vitest';
import { createDockStore } from '../dock-store.ts';
import {
  type DockEditResult,
  registerElementPayload,
  registerModelProvider,
  unregisterModelProvider,
} from '../model-providers.ts';
import { createDockRegistry } from '../plugins/registry.ts';
import { executeDockCommand } from './execute.ts';
import { buildTabsSnapshot } from './report.ts';

function setUp() {
  const { getState: dock } = createDockStore({
    registry: createDockRegistry(vi.fn()),
    openExternal: vi.fn(),
    fetchCloudFile: vi.fn(),
    notifyDockTabLimit: vi.fn(),
  });
  for (const key of ['a', 'none', '__cron__']) dock().addTab(key, 'word-editor');
  const tabId = dock().byConversation.a!.activeId;
  dock().openNewTab('a');
  const setText = vi.fn<() => DockEditResult>(() => ({ ok: true, dirty: true }));
  registerModelProvider(tabId, { getModel: async () => undefined, setText });
  onTestFinished(() => unregisterModelProvider(tabId));
  const request = { requestId: 'r', surface: 'editor', command: 'setText', conversationId: 'a', tabId };
  const deps = { dock, isPluginAvailable: () => false, showTab: vi.fn(), getDiff: vi.fn() };
  const run = (change: object = {}) =>
    executeDockCommand({ ...request, args: { ref: 'ref', text: '' }, ...change }, deps);
  return { dock, tabId, setText, run };
}

test('reports neither new-tab pages nor tabs outside a conversation', () => {
  const { dock, tabId } = setUp();
  expect(buildTabsSnapshot(dock().byConversation)).toMatchObject([{ tabId, conversationId: 'a', active: false }]);
});

test("passes on the editor's result, refusal or exception", async () => {
  const { setText, run } = setUp();
  expect(await run()).toEqual({ ok: true, requestId: 'r', result: {} });
  expect(setText).toHaveBeenCalledWith('ref', '', undefined);
  setText.mockReturnValueOnce({ ok: false, code: 'STALE_REF', message: '文档版本已变化' });
  expect(await run()).toMatchObject({ requestId: 'r', error: { code: 'STALE_REF', message: '文档版本已变化' } });
  setText.mockImplementationOnce(() => {
    throw new Error('崩溃');
  });
  expect(await run()).toMatchObject({ requestId: 'r', error: { code: 'DOCK_PROXY_UNAVAILABLE', message: '崩溃' } });
});

test('a cell that only a preview shows as changed is reported as such', async () => {
  const { tabId, run } = setUp();
  registerModelProvider(tabId, { getModel: async () => undefined, setCell: () => 'in-preview' });
  const result = { written: false, hint: expect.stringContaining('文件没有改动') };
  expect(await run({ command: 'setCell', args: { sheet: 's', a1: 'A1', value: 1 } })).toMatchObject({ result });
});

test('a refused cell is answered with the reason', async () => {
  const { tabId, run } = setUp();
  const refusal = { ok: false, code: 'VALUE_MISMATCH', message: '用户正在编辑这个单元格，请稍后重试' } as const;
  registerModelProvider(tabId, { getModel: async () => undefined, setCell: () => refusal });
  const reply = await run({ command: 'setCell', args: { sheet: 's', a1: 'A1', value: 1 } });
  expect(reply).toMatchObject({ error: { code: refusal.code, hint: refusal.message } });
});

test('the reply to an edit, and the list of elements, say what is there now', async () => {
  const { tabId, run } = setUp();
  const texts = new Map([['ref', '旧']]);
  registerModelProvider(tabId, {
    getModel: async () => undefined,
    getState: () => ({ status: 'ready', dirty: true, conflict: true }),
    getText: async (ref) => texts.get(ref),
    setText(ref, text, expected) {
      if (expected !== undefined && expected !== texts.get(ref))
        return { ok: false, code: 'VALUE_MISMATCH', message: '' };
      texts.set(ref, text.trim());
      return { ok: true, dirty: true };
    },
    setCell(_sheet, a1) {
      texts.set(a1, '#VALUE!');
      return { ref: a1 };
    },
  });
  registerElementPayload(tabId, { surfaceKind: 'docx', tabId, ref: 'ref', capturedAt: 0, text: '旧' });
  const write = (expected?: string) => run({ args: { ref: 'ref', text: ' 新 ', expected } });
  expect(await write('')).toMatchObject({ error: { code: 'VALUE_MISMATCH' } });
  // The user has gone on writing since they commented on the element, which may have been empty.
  for (const text of [undefined, '标']) {
    registerElementPayload(tabId, { surfaceKind: 'pptx', tabId, ref: 'title', capturedAt: 0, text });
    texts.set('title', '标题');
    expect(await run({ args: { ref: 'title', text: '新' } })).toMatchObject({ error: { code: 'VALUE_MISMATCH' } });
  }
  expect(await write('旧')).toMatchObject({ result: { text: '新', dirty: true, conflict: true } });
  expect(await write()).toMatchObject({ result: { text: '新' } });
  expect(await run({ command: 'elements' })).toMatchObject({
    result: { elements: [{ text: '新' }, { text: '标题' }] },
  });
  const cell = { sheet: 's', a1: 'A1', value: '=甲' };
  expect(await run({ command: 'setCell', args: cell })).toMatchObject({ result: { written: true, text: '#VALUE!' } });
});

test.each([
  [{ conversationId: 'b' }, 'TAB_WRONG_CONVERSATION'],
  [{ args: { ref: 'ref' } }, 'UNSUPPORTED'],
  [{ command: 'state' }, 'UNSUPPORTED'],
  [{ surface: 'git', command: 'status', tabId: undefined }, 'PLUGIN_UNAVAILABLE'],
  [{ args: [] }, 'DOCK_PROXY_UNAVAILABLE'],
])('writes nothing for %j', async (change, code) => {
  const { setText, run } = setUp();
  expect(await run(change)).toMatchObject({ error: { code } });
  expect(setText).not.toHaveBeenCalled();
});
