import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ToolError, sendJson } from '#core/base';
import type { DockCommandRequest } from '#shared/dock/commands';
import { DockPipeProxy } from './dock-pipe-proxy.ts';

const tab = (tabId: string, conversationId: string) => ({
  tabId,
  conversationId,
  pluginId: 'files',
  title: '',
  active: true,
});
const REPORT = { catalogRevision: 1, catalog: [], tabs: [tab('mine', 'a'), tab('theirs', 'b')] };

async function setUp(executeTimeoutMs?: number) {
  const sent: DockCommandRequest[] = [];
  const running = ['a', 'b'];
  const proxy = new DockPipeProxy({
    tcp: true,
    executeTimeoutMs,
    configProvider: () => ({ skillToken: 'token' }),
    rendererBridge: { isReady: (): boolean => proxy.hasRegistryReport(), sendExecute: (request) => sent.push(request) },
    findCaller: async () => (running.length === 1 ? running[0] : undefined),
    isAtWork: (id) => running.includes(id),
    limits: {
      async requireFile(path, access, conversationId) {
        const isClosed = path === `no-${access}` || (path === '.' && conversationId === 'b');
        if (isClosed) throw new ToolError(403, 'REFUSED_BY_SANDBOX', '');
      },
    },
    browserEndpointHandler: async ({ headers }, response) =>
      sendJson(response, 200, { ok: true, calledBy: headers['x-zarn-conversation'] }),
  });
  await proxy.start();
  onTestFinished(() => proxy.stop());
  async function post(route: string, body: object = {}, conversation = 'a') {
    const headers = { authorization: 'Bearer token', 'x-zarn-conversation': conversation };
    const response = await fetch(`${proxy.origin}/dock/${route}`, {
      method: 'POST',
      headers,
      body: JSON.stringify(body),
    });
    return { status: response.status, ...((await response.json()) as object) };
  }
  return { proxy, sent, running, post };
}

test('is not ready before a valid report, and then lists only the tabs of the caller', async () => {
  const { proxy, post } = await setUp();
  expect(proxy.handleRegistryReport({ ...REPORT, tabs: [{}] })).toBe(false);
  expect(await post('help')).toMatchObject({ status: 503, error: { hint: '稍后重试 /dock/help' } });
  expect(await post('execute', { surface: 'files', command: 'reload' })).toMatchObject({ status: 503 });
  proxy.handleRegistryReport(REPORT);
  expect(await post('state')).toEqual({ status: 200, ok: true, tabs: [tab('mine', 'a')] });
});

test('a browser tab without an address has no page to wait for', async () => {
  const { proxy, post } = await setUp();
  const [page, blank] = ['page', 'blank'].map((id) => ({ ...tab(id, 'a'), pluginId: 'browser' }));
  proxy.handleRegistryReport({ ...REPORT, tabs: [{ ...page, url: 'http://x/' }, blank] });
  expect(proxy.pagesOf('a')).toEqual(['page']);
  expect(await post('state')).toMatchObject({ tabs: [page, blank] });
});

test.each([
  [{ tabId: 'theirs' }, 'a', 403],
  [{}, '', 403],
  [{}, 'idle', 403],
  [{ surface: 'git' }, 'a', 404],
  [{ surface: 'editor' }, 'a', 404],
  [{ command: '' }, 'a', 400],
  [{ args: [1] }, 'a', 400],
])('refuses %j from conversation "%s" with %d', async (change, conversation, status) => {
  const { proxy, sent, post } = await setUp();
  proxy.handleRegistryReport(REPORT);
  const reply = await post('execute', { surface: 'files', command: 'reload', ...change }, conversation);
  expect([reply.status, sent]).toEqual([status, []]);
});

test.each([
  ['no-read', 'state', true],
  ['no-write', 'state', false],
  ['no-write', 'setText', true],
])('an editor with a file that allows %s refuses the command %s: %s', async (path, command, isRefused) => {
  const { proxy, sent, post } = await setUp(50);
  const catalog = [{ surface: 'editor', name: 'state', tier: 'read' }];
  proxy.handleRegistryReport({ ...REPORT, catalog, tabs: [{ ...tab('mine', 'a'), path }] });
  const reply = await post('execute', { surface: 'editor', command, tabId: 'mine' });
  expect([reply.status, sent.length]).toEqual(isRefused ? [403, 0] : [502, 1]);
});

test('the changes in a folder that is closed to the agent are refused', async () => {
  const { proxy, sent, post } = await setUp(50);
  proxy.handleRegistryReport({ ...REPORT, tabs: [] });
  expect(await post('execute', { surface: 'git', command: 'status' }, 'b')).toMatchObject({ status: 403 });
  expect(await post('execute', { surface: 'git', command: 'status' }, 'a')).toMatchObject({ status: 502 });
  expect(sent).toHaveLength(1);
});

test('the changes in a folder name no file that is closed to the agent', async () => {
  const { proxy, sent, post } = await setUp();
  proxy.handleRegistryReport({ ...REPORT, tabs: [] });
  const reply = post('execute', { surface: 'git', command: 'status' });
  const { requestId } = await vi.waitUntil(() => sent[0]);
  const [open, closed] = [{ filePath: 'a.txt', linesAdded: 1 }, { filePath: 'no-read' }];
  proxy.handleCommandResponse({ ok: true, requestId, result: { files: [open, closed] } });
  expect(await reply).toMatchObject({ status: 200, result: { files: [open] } });
});

test('matches responses that arrive in reverse order', async () => {
  const { proxy, sent, post } = await setUp();
  proxy.handleRegistryReport(REPORT);
  const codes = ['STALE_REF', 'VALUE_MISMATCH'];
  const replies = Promise.all(codes.map((command) => post('execute', { surface: 'editor', command, tabId: 'mine' })));
  await vi.waitUntil(() => sent.length === 2);
  for (const { requestId, command } of sent.toReversed()) {
    const response = { ok: false, requestId, error: { code: command, message: '' } };
    expect([proxy.handleCommandResponse(response), proxy.handleCommandResponse(response)]).toEqual([true, false]);
  }
  expect((await replies).map(({ status }) => status)).toEqual([409, 502]);
});

test('a silent window ends in a timeout, and its late response is dropped', async () => {
  const { proxy, sent, post } = await setUp(50);
  proxy.handleRegistryReport(REPORT);
  const reply = await post('execute', { surface: 'files', command: 'reload' });
  expect(reply).toMatchObject({ status: 502, error: { message: '渲染层执行器超时未回执' } });
  expect(proxy.handleCommandResponse({ ok: true, requestId: sent[0]!.requestId, result: {} })).toBe(false);
});

test('tells a skill its conversation only if that is unambiguous', async () => {
  const { proxy, running, post } = await setUp();
  proxy.handleRegistryReport(REPORT);
  expect(await post('conversation', {}, '')).toMatchObject({
    status: 403,
    error: { hint: expect.stringContaining('--note') },
  });
  expect(await post('conversation', { tabId: 'theirs' }, '')).toMatchObject({ conversationId: 'b' });
  running.pop();
  expect(await post('conversation', { tabId: 'theirs' }, '')).toMatchObject({ conversationId: 'a' });
});

/** Runs the client of the browser or the dock as a skill does. */
async function runClient(proxy: DockPipeProxy, client: string, ...args: string[]) {
  const program = join(import.meta.dirname, '../../../../resources/skills', client);
  const env = { ZARN_DOCK_API_BASE: proxy.origin, ZARN_SKILL_TOKEN: 'token' };
  const run = promisify(execFile)(process.execPath, [program, ...args], { env, cwd: import.meta.dirname });
  const { stdout } = await run.catch((error: { stdout: string }) => error);
  return JSON.parse(stdout) as { error?: { message: string } };
}
const BROWSER = 'in-app-browser/scripts/browser-cli.mjs';
const DOCK = 'workspace-dock/scripts/dock-cli.mjs';

test("the browser skill's client goes on with its tab while another task runs", async () => {
  const { proxy } = await setUp();
  proxy.handleRegistryReport(REPORT);
  const reply = { ok: true, calledBy: 'b' };
  expect(await runClient(proxy, BROWSER, 'state', '--tab', 'theirs')).toEqual(reply);
  // Neither a path nor a note is a mistake.
  const text = String.raw`--text=C:\new\报告.docx`;
  expect(await runClient(proxy, BROWSER, 'type', '--tab', 'theirs', '--ref', 'e1', text, '--note', '报价')).toEqual(
    reply,
  );
});

test.each([
  ['an unquoted "#"', BROWSER, ['text', '--tab', 'mine', '--selector'], '--selector 没有值'],
  ['an unquoted space', BROWSER, ['screenshot', '--tab', 'mine', '--out', '截图', '1.png'], '多出“1.png”'],
  [
    'a misspelt parameter',
    BROWSER,
    ['click', '--ref', 'e1', '--double', 'true'],
    '这个操作的参数是 ref、x、y、doubleClick',
  ],
  ['a line break that is none', BROWSER, ['type', '--ref', 'e1', '--text', String.raw`一\n二`], '--args-file'],
  ['a line break that is none', DOCK, ['editor', 'setText', '--text', String.raw`C:\a.txt\n二`], '--args-file'],
  ['a file that is missing', BROWSER, ['type', '--args-file', '参数.json'], join(import.meta.dirname, '参数.json')],
])('the clients say what to do about %s', async (_mistake, client, args, message) => {
  const { proxy } = await setUp();
  expect((await runClient(proxy, client, ...args)).error?.message).toContain(message);
});
