/*
 * Runs the scripted model API behind a real HTTP server and plays scenes through the agent's own
 * model client and tools. runTurn carries a question through as many requests as its scene needs,
 * while the later tests post directly to check statuses, plain JSON answers and a broken stream.
 * The tests share one server and one project folder, so a file written by one stays visible to
 * those after it.
 */
import { once } from 'node:events';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { type Server, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type ModelMessage, type ModelToolCall, askModel } from '../agent/model.ts';
import type { ToolContext } from '../agent/tool.ts';
import { TOOL_SCHEMAS, TOOLS } from '../agent/tools.ts';
import { createModelApi } from './model-api.ts';

let server: Server;
let apiBase: string;
let projectDir: string;

beforeAll(async () => {
  const api = createModelApi();
  server = createServer((request, response) => void api.handle(request, response));
  // Port 0 lets the system choose a free port, so the address can be read only after the server is
  // listening.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  apiBase = `http://127.0.0.1:${(server.address() as AddressInfo).port}/model/v1`;
  projectDir = await mkdtemp(join(tmpdir(), 'model-scenes-'));
  // The reading scene takes the first text file in the listing when the question names none, and
  // its case expects the second line of this note.
  await writeFile(join(projectDir, '笔记.txt'), '第一行\n第二行\n');
});

afterAll(async () => {
  // Connections kept alive by the client could otherwise hold the server open after close.
  server.closeAllConnections();
  server.close();
  await rm(projectDir, { recursive: true, force: true });
});

/**
 * Questions with options get the first one, and open questions get a fixed text, which the
 * "开始前先提问" case expects to find in the answer.
 */
const answer: ToolContext['askUser'] = async (questions) =>
  questions.map(({ question, options }) => ({
    question,
    selected_options: options ? [options[0]!.label] : [],
    custom_input: options ? undefined : '越短越好',
  }));

const context = (): ToolContext => ({
  workspace: join(projectDir, 'workspace'),
  projectDir,
  trustedDirs: [],
  signal: new AbortController().signal,
  askUser: answer,
  confirm: (_id, questions) => answer(questions),
  readSkill: (name) => `${name}的用法`,
  experts: { installed: () => [], bind() {} },
  assign: async (member) => `${member}的回话`,
});

async function callTool({ function: { name, arguments: args } }: ModelToolCall): Promise<string> {
  // A failing tool yields its error message as the result. That is how "ENOENT" reaches the scene
  // as text instead of ending the test.
  try {
    return (await TOOLS[name]!.run(JSON.parse(args) as Record<string, unknown>, context())).output;
  } catch (error) {
    return (error as Error).message;
  }
}

/** Runs a full turn as the agent would. Returns the text, the reasoning and the tools used. */
async function runTurn(question: string): Promise<{ said: string; thought: string; used: string[] }> {
  const messages: ModelMessage[] = [{ role: 'user', content: question }];
  const turn = { said: '', thought: '', used: [] as string[] };
  // Each pass sends the whole history, since the API finds its place in a scene by the tool
  // results in the request. For "列出文件" the first pass returns a list_directory call, and the
  // second returns no calls and ends the loop.
  for (;;) {
    const calls = await askModel({
      settings: { apiBase, modelName: 'Auto-Model', headers: {} },
      proxyKey: 'any',
      sessionId: 'conversation',
      messages,
      tools: TOOL_SCHEMAS,
      signal: new AbortController().signal,
      onText: (text) => (turn.said += text),
      onReasoning: (text) => (turn.thought += text),
    });
    if (calls.length === 0) return turn;
    // The calls must precede their results in the history, and each result refers to its call by
    // id.
    messages.push({ role: 'assistant', content: '', tool_calls: calls });
    for (const call of calls) {
      turn.used.push(call.function.name);
      messages.push({ role: 'tool', tool_call_id: call.id, content: await callTool(call) });
    }
  }
}

// Each row gives the question, the exact order of tools, and a fragment of the text said over the
// whole turn. "读取 没有.txt" still lists the folder first, because the scene does so before it looks
// for a name.
test.each([
  ['帮我安排一次搬家', [], '关于「帮我安排一次搬家」'],
  ['列出文件', ['list_directory'], '笔记.txt'],
  ['读取资料', ['list_directory', 'read_file'], '第二行'],
  ['读取 没有.txt', ['list_directory', 'read_file'], 'ENOENT'],
  ['开始前先提问', ['ask_user'], '越短越好'],
  ['运行 `echo a-2`', ['run_command'], '命令已完成，输出是：\n\n````text\na-2'],
  ['运行 `exit 3`', ['run_command'], '命令没有成功'],
  ['试试失败工具', ['read_file', 'list_directory'], 'ENOENT'],
  ['有哪些场景', [], '- `子代理`：'],
  ['用待办来做', ['update_todos', 'list_directory', 'update_todos', 'update_todos', 'update_todos'], '三步都完成了'],
])('plays "%s"', async (question, used, said) => {
  const turn = await runTurn(question);
  expect(turn.used).toEqual(used);
  expect(turn.said).toContain(said);
});

test('writes the requested file and reports a failed write', async () => {
  const turn = await runTurn('写文件 计划.md，内容是下周的安排');
  expect(turn.thought).toContain('计划.md');
  expect(turn.said).toContain('文件 **计划.md** 已经写好');
  expect(await readFile(join(projectDir, '计划.md'), 'utf8')).toContain('下周的安排');

  // "笔记.txt" is a file, so nothing can be written beneath it and the tool fails.
  expect((await runTurn('写文件 笔记.txt/里面.md')).said).toContain('文件没有写成');
});

/**
 * The extra body is spread last, so { tools: [] } replaces the offered tools.
 */
const post = (question: string, body = {}, headers: Record<string, string> = { authorization: 'Bearer sk-1' }) =>
  fetch(`${apiBase}/chat/completions`, {
    method: 'POST',
    headers,
    body: JSON.stringify({ messages: [{ role: 'user', content: question }], tools: TOOL_SCHEMAS, ...body }),
  });

test('rejects a request without credentials and returns the error status named in the prompt', async () => {
  expect((await post('你好', {}, {})).status).toBe(401);
  for (const status of [400, 401, 429, 503]) expect((await post(`模型错误 ${status}`)).status).toBe(status);
});

test('supports non-streaming responses and replies with text when no tools are offered', async () => {
  const answer = (await (await post('写文件', { tools: [] })).json()) as { choices: [{ message: object }] };
  // Without tools the word "写文件" starts no scene, so the default answer with its table comes back.
  expect(answer.choices[0].message).toMatchObject({ role: 'assistant', content: expect.stringContaining('| 步骤 |') });
});

test('drops the connection mid-stream', async () => {
  const answer = await post('断线', { stream: true });
  // The status leaves with the headers before the break, so only reading the body shows the
  // failure.
  expect(answer.status).toBe(200);
  await expect(answer.text()).rejects.toThrow();
});

test('the long answer is about 200 KB', async () => {
  const answer = (await (await post('长答案')).json()) as { choices: [{ message: { content: string } }] };
  // Counts UTF-8 bytes, where a Chinese character usually takes three, not string length.
  const size = Buffer.byteLength(answer.choices[0].message.content) / 1024;
  expect(size).toBeGreaterThan(200);
  expect(size).toBeLessThan(202);
});
