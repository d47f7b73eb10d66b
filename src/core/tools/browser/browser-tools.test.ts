import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { ToolError } from '#core/base';
import type { GuestPage } from '#shell';
import { BrowserControlService } from './browser-control.ts';
import { BrowserPipeProxy } from './browser-pipe-proxy.ts';
import { createBrowserTools } from './create-browser-tools.ts';
import { createBrowserPipeExecutor } from './executor.ts';
import { mapKeyPress } from './keys.ts';
import { PageAccess } from './page-access.ts';

const limits = {
  async requireHost(url: string) {
    if (url.includes('blocked')) throw new ToolError(403, 'REFUSED_BY_SANDBOX', '禁止');
  },
  mayReadFile: async () => true,
};

function createControl() {
  const pages: GuestPage[] = [];
  const frames: ReturnType<GuestPage['foreignFrames']> = [];
  const onTabUpdated = vi.fn();
  const dock = { isFull: false };
  const control = new BrowserControlService({
    pageById: (id) => pages[id],
    hasWindow: () => true,
    requestTab: () => undefined,
    isDockFull: () => dock.isFull,
    limits,
    onTabUpdated,
  });
  function addPage(url: string, partition = 'persist:zarn-preview-browser') {
    const page = { id: pages.length, close() {}, navigate(_url: string) {} };
    pages.push({
      partition,
      closed: new Promise((resolve) => (page.close = resolve)),
      firstDocument: Promise.resolve(),
      firstUrl: () => url,
      url: () => url,
      title: () => '',
      localFiles: () => [],
      load: async () => undefined,
      evaluate: async (script) => !script.includes('getAnimations') && [],
      send: () => Promise.reject(new Error('no')),
      takeTurn: (act) => act(),
      hasUsersFocus: () => false,
      onNavigated: (listener) => (page.navigate = listener),
      dialog: () => undefined,
      nextDialog: () => new Promise(() => undefined),
      onRefused: () => undefined,
      passAlert: async () => undefined,
      takePassedAlerts: () => [],
      foreignFrames: () => [...frames],
    });
    return page;
  }
  return { control, pages, frames, addPage, onTabUpdated, dock };
}

function useFakeTime(): void {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
}

test('a tab keeps its conversation and generation across pages, until its page closes', async () => {
  const { control, addPage } = createControl();
  const [first, second] = [addPage('http://a/'), addPage('http://a/')];
  expect(control.registerTab('t', first.id, 'none')).toEqual({ ok: false, error: '缺少或非法的会话标识' });
  expect(control.registerTab('t', addPage('', 'complaint').id, 'c')).toEqual({ ok: false, error: '非预览分区 guest' });
  control.registerTab('t', first.id, 'c');
  first.navigate('http://a/');
  expect(control.registerTab('t', second.id, 'other')).toEqual({ ok: false, error: '页签归属其它任务' });
  control.registerTab('t', second.id, ' c ');
  first.navigate('http://a/');
  first.close();
  await Promise.resolve();
  expect(await control.state('c', 't')).toMatchObject({ generation: 1 });
  second.close();
  await Promise.resolve();
  await expect(control.state('c', 't')).rejects.toMatchObject({ code: 'NO_SUCH_TAB' });
});

test('concurrent opens each get the tab that they asked for, and one without a tab times out', async () => {
  useFakeTime();
  const { control, addPage } = createControl();
  const opened = Promise.allSettled(['a', 'b', 'b', 'c'].map((host) => control.openTab('c', `http://${host}/`)));
  for (const id of ['b1', 'b2', 'a1']) control.registerTab(id, addPage(`http://${id[0]}/`).id, 'c');
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await opened).toMatchObject([
    ...['a1', 'b1', 'b2'].map((tabId) => ({ value: { tabId } })),
    { reason: { code: 'TIMEOUT' } },
  ]);
});

test('a new tab that starts slowly is not mistaken for an older one with the same address', async () => {
  useFakeTime();
  const { control, addPage } = createControl();
  control.registerTab('old', addPage('http://a/').id, 'c');
  const opened = control.openTab('c', 'http://a/');
  await vi.advanceTimersByTimeAsync(5000);
  control.registerTab('new', addPage('http://a/').id, 'c');
  await vi.advanceTimersByTimeAsync(300);
  expect(await opened).toMatchObject({ tabId: 'new' });
});

test('a tab that the user opens at the same time is not taken for the requested one', async () => {
  useFakeTime();
  const { control, addPage } = createControl();
  const opened = control.openTab('c', 'http://a/');
  control.registerTab('users', addPage('http://b/').id, 'c');
  await vi.advanceTimersByTimeAsync(300);
  control.registerTab('own', addPage('http://a/').id, 'c');
  await vi.advanceTimersByTimeAsync(300);
  expect(await opened).toMatchObject({ tabId: 'own' });
});

test('an open page is found at once if the dock has no room for another tab', async () => {
  useFakeTime();
  const { control, addPage, dock } = createControl();
  dock.isFull = true;
  control.registerTab('old', addPage('http://a/').id, 'c');
  const opened = control.openTab('c', 'http://a');
  await vi.advanceTimersByTimeAsync(300);
  expect(await opened).toMatchObject({ tabId: 'old' });
});

test('a tab counts as operated until the agent has left it alone for a while', async () => {
  useFakeTime();
  const { control, addPage, onTabUpdated } = createControl();
  control.registerTab('t', addPage('http://a/').id, 'c');
  for (let step = 0; step < 3; step += 1) {
    await control.snapshot('c', 't');
    await vi.advanceTimersByTimeAsync(5000);
  }
  await vi.runAllTimersAsync();
  expect(onTabUpdated.mock.calls).toEqual(
    [true, false].map((controlledByAgent) => [{ tabId: 't', controlledByAgent }]),
  );
});

test("a ref stays with its frame when the page's text is read after another frame has gone", async () => {
  const { pages, frames, addPage } = createControl();
  const access = new PageAccess(pages[addPage('http://a/').id]!);
  const addFrame = (name: string) =>
    frames.push({
      origin: async () => ({ x: 0, y: 0 }),
      evaluate: async (script) => (script === 'name' ? name : { elements: [] }),
    });
  ['ad', 'form', 'map'].forEach(addFrame);
  await access.snapshot();
  frames.shift();
  await access.text(undefined, 100);
  expect(await access.evaluateAt('f2e1', () => 'name')).toBe('form');
});

test('what a refused form says is read once the page that came back has a text', async () => {
  const { control, pages, addPage } = createControl();
  const { id } = addPage('http://a/');
  const texts = [['登记'], [], ['登记', '姓名已被登记']];
  pages[id]!.send = async () => undefined as never;
  pages[id]!.evaluate = async (script) => {
    if (script.startsWith('(function readOutcome')) return { state: 'gone', lines: [] };
    return /^\(\(sight\) => sight.lines/.test(script) ? texts.shift() : false;
  };
  control.registerTab('t', id, 'c');
  expect(await control.act('c', 't', { action: 'press', key: 'Enter' })).toMatchObject({ messages: ['姓名已被登记'] });
});

test('a command whose caller has gone is not carried out any more', async () => {
  const { control, pages, addPage } = createControl();
  const { id } = addPage('http://a/');
  const send = vi.fn(() => new Promise<never>(() => undefined));
  pages[id]!.send = send;
  let fail = (_error: Error) => {};
  const load = vi.fn(() => new Promise<void>((_resolve, reject) => (fail = reject)));
  pages[id]!.load = load;
  control.registerTab('t', id, 'c');
  const task = new AbortController();
  const loading = control.navigate('c', 't', 'http://b/', 'load', task.signal);
  const pressing = control.act('c', 't', { action: 'press', key: 'Enter' }, task.signal);
  await vi.waitFor(() => expect(load).toHaveBeenCalled());
  task.abort();
  expect(send.mock.calls).toEqual([['Page.stopLoading']]);
  fail(new Error('net::ERR_ABORTED'));
  await expect(loading).rejects.toThrow('ERR_ABORTED');
  await expect(pressing).rejects.toThrow('aborted');
  expect(send).toHaveBeenCalledOnce();
});

test.each([
  ['RETURN', { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13 }],
  ['ctrl+shift+tab', { key: 'Tab', code: 'Tab', windowsVirtualKeyCode: 9, modifiers: 10 }],
  ['shift+ctrl+a', { key: 'A', code: 'KeyA', windowsVirtualKeyCode: 65, modifiers: 8 }],
  ['control-7', { key: '7', code: 'Digit7', windowsVirtualKeyCode: 55 }],
  ['f5', undefined],
  ['+', undefined],
])('maps the key name %s', (name, mapping) => {
  expect(mapKeyPress(name)).toEqual(mapping);
});

describe('while the window is closed', () => {
  const { pages, addPage } = createControl();
  const window = { pid: undefined as number | undefined, isListening: false };
  const show = vi.fn(async () => void (window.pid = 1));
  const shell = {
    embedded: { limitAgent() {}, pageById: (id: number) => pages[id] },
    window: { setState: async () => undefined },
    get windowPid() {
      return window.pid;
    },
    show,
    broadcast() {},
  };
  const tools = createBrowserTools({
    log: { info() {}, warn() {} },
    shell,
    skillToken: () => 'skt',
    runningConversations: () => ['a', 'b'],
    isAtWork: () => true,
    isDockFull: () => false,
    limits,
    isPageListening: () => window.isListening,
    pagesOf: (id: string) => [`tab-${id}`],
  } as unknown as Parameters<typeof createBrowserTools>[0]);
  const http = createServer((request, response) => void tools.server.handleRequest(request, response));
  beforeAll(() => new Promise<void>((resolve) => void http.listen(0, '127.0.0.1', resolve)));
  afterAll(() => {
    tools.stop();
    http.close();
  });
  const tabsOf = async (id: string) => {
    const { port } = http.address() as AddressInfo;
    const headers = { authorization: 'Bearer skt', 'x-zarn-conversation': id };
    const response = await fetch(`http://127.0.0.1:${port}/browser/tabs`, { headers });
    return { status: response.status, ...((await response.json()) as object) };
  };

  test('the first task opens it, and the others wait for their tabs too', async () => {
    const first = tabsOf('a');
    await vi.waitFor(() => expect(show).toHaveBeenCalledOnce());
    window.isListening = true;
    const second = tabsOf('b');
    for (const id of ['a', 'b']) await tools.handlers.registerTab(`tab-${id}`, addPage(`http://${id}/`).id, id);
    expect(await Promise.all([first, second])).toMatchObject([{ tabs: [{ url: 'http://a/' }] }, { tabs: [{}] }]);
  });

  test.each([
    ['fails to open', () => Promise.reject(new Error())],
    [
      'is closed again while it loads',
      async () => void setTimeout(() => (window.pid = undefined), 200, (window.pid = 1)),
    ],
  ])('a command is refused if it %s', async (_title, open) => {
    Object.assign(window, { pid: undefined, isListening: false });
    show.mockReset().mockImplementation(open);
    expect(await tabsOf('a')).toMatchObject({
      status: 503,
      error: { message: expect.stringContaining('窗口没有打开') },
    });
    expect(show).toHaveBeenCalledOnce();
  });
});

const served = createControl();
const server = new BrowserPipeProxy({
  tcp: true,
  configProvider: () => ({ skillToken: 'skt' }),
  isAtWork: (id) => id === 'c',
  limits,
  executor: async () => createBrowserPipeExecutor(served.control),
});
beforeAll(async () => {
  served.control.registerTab('t', served.addPage('http://a/').id, 'c');
  served.control.registerTab('forbidden', served.addPage('http://blocked/').id, 'c');
  await server.start();
});
afterAll(() => server.stop());

const act = (action: object) => JSON.stringify({ tabId: 't', action });

test.each<[string, string | undefined, number, string | undefined, object?]>([
  ['health', undefined, 200, undefined, { 'x-zarn-conversation': '' }],
  ['state?x=1', '{"tabId":" t "}', 200, undefined],
  ['unknown', '', 401, 'BROWSER_TOKEN_INVALID', { authorization: 'Bearer SKT' }],
  ['unknown', '', 404, 'BROWSER_PATH_NOT_ALLOWED'],
  ['tabs', '', 405, 'BROWSER_METHOD_NOT_ALLOWED'],
  ['state', '{"tabId":"t"}', 403, 'NO_CONVERSATION', { 'x-zarn-conversation': '' }],
  ['state', '{"tabId":"t"}', 403, 'WRONG_CONVERSATION', { 'x-zarn-conversation': 'idle' }],
  ['state', ' '.repeat(2 ** 20 + 1), 413, 'BROWSER_BAD_REQUEST'],
  ['state', '{"tabId"', 400, 'BROWSER_BAD_REQUEST'],
  ['state', '', 400, 'BROWSER_BAD_REQUEST'],
  ['state', '{"tabId":"closed"}', 404, 'NO_SUCH_TAB'],
  ['open', '{"url":"ftp://host/file"}', 400, 'INVALID_URL'],
  ['open', '{"url":"http://blocked/"}', 403, 'REFUSED_BY_SANDBOX'],
  ['navigate', '{"tabId":"t","url":"http://blocked/"}', 403, 'REFUSED_BY_SANDBOX'],
  ['text', '{"tabId":"forbidden"}', 403, 'REFUSED_BY_SANDBOX'],
  ['wait', '{"tabId":"t","text":"x","timeoutMs":0}', 504, 'TIMEOUT'],
  ['act', act({ action: 'type', ref: 'e3', text: '' }), 400, 'BROWSER_BAD_REQUEST'],
  ['act', act({ action: 'click', x: 10 }), 400, 'BROWSER_BAD_REQUEST'],
  ['act', act({ action: 'select', ref: 'e2', value: '' }), 200, undefined],
  ['act', act({ action: 'scroll', ref: 'e2' }), 409, 'STALE_REF'],
  ['act', act({ action: 'press', key: 'f5' }), 502, 'BAD_REQUEST'],
])('request %# to %s', async (route, body, status, code, headers) => {
  const response = await fetch(`${server.origin}/browser/${route}`, {
    ...(body !== undefined && { method: 'POST', body }),
    headers: { authorization: 'Bearer skt', 'x-zarn-conversation': 'c', ...headers },
  });
  const { error } = (await response.json()) as { error?: { code: string } };
  expect([response.status, error?.code]).toEqual([status, code]);
});
