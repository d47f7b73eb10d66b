import { randomUUID } from 'node:crypto';
import { once, EventEmitter } from 'node:events';
import { readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import type { Log } from '#core/base';
import { TurnRegister } from '#core/turns';
import { AGENT_CONFIG_FILE } from '#shared/agent/agent-files';
import type { ChatMessage } from '#shared/chat/chat';
import { isTerminalEvent, type FrameworkEvent } from '#shared/chat/events';
import type { PermissionProfile } from '#shared/chat/permission';
import { RezuveVovizFramework } from '../framework.ts';
import { startAgentFixture, type AgentFixture } from '../testing/agent-fixture.ts';
import { WITHOUT_FILE_CHECKS, WITHOUT_GATEWAY } from '../testing/scripted-agent.ts';

let agent: AgentFixture;
let framework: RezuveVovizFramework;
let conversationId: string;
const arrivals = new EventEmitter();
const events: FrameworkEvent[] = [];
const log: Log = { info: () => undefined, warn: () => undefined, error: () => undefined, writeAudit: () => undefined };

beforeAll(async () => {
  agent = await startAgentFixture();
  framework = new RezuveVovizFramework({
    sink: {
      onEvent: (event) => {
        events.push(event);
        arrivals.emit('event');
      },
      onHealthChange: () => undefined,
    },
    log,
    getAgent: agent.getAgent,
    startAgent: async () => undefined,
    turns: new TurnRegister(),
    applyPermissionProfile: async () => false,
    approvals: { approve: async () => {}, withdraw: async () => {}, isApproved: () => false },
    chosenPermission: () => undefined,
    getModelCatalog: () => ({ defaultModel: 'small', models: [] }),
    sessionsDir: agent.sessionsDir,
    scheduling: WITHOUT_GATEWAY,
    deleteConversations: async () => {},
    fileChecks: WITHOUT_FILE_CHECKS,
  });
});
afterAll(async () => {
  await framework.disconnect();
  await agent.close();
});
beforeEach(async () => {
  await writeFile(join(agent.workspace, AGENT_CONFIG_FILE), 'permissions:\n  enabled: false\n');
  conversationId = (await framework.chat.createConversation({ title: '任务', devuMode: 'devu' })).id;
  events.length = 0;
});

async function event<T extends FrameworkEvent['type']>(type: T): Promise<Extract<FrameworkEvent, { type: T }>> {
  for (;;) {
    const found = events.find((candidate) => candidate.type === type);
    if (found) return found as Extract<FrameworkEvent, { type: T }>;
    await once(arrivals, 'event');
  }
}

async function send(
  text: string,
  attachedPaths: string[] = [],
  permissionProfile: PermissionProfile = 'default',
): Promise<string> {
  const requestId = randomUUID();
  const options = { permissionProfile, projectDir: agent.projectDir, attachedPaths };
  await framework.chat.send(conversationId, text, options, { requestId, signal: new AbortController().signal });
  return requestId;
}

function streamedText(): string {
  return events.flatMap((item) => (item.type === 'delta' ? [item.text] : [])).join('');
}

function streamedThinking(): string {
  return events.flatMap((item) => (item.type === 'thinking' ? [item.delta] : [])).join('');
}

function textOf(message: ChatMessage | undefined): string {
  return (message?.blocks ?? []).flatMap((block) => (block.type === 'text' ? [block.text] : [])).join('\n\n');
}

it('writes a file after approval, and stores the turn as it was streamed', async () => {
  await writeFile(join(agent.workspace, AGENT_CONFIG_FILE), 'permissions:\n  enabled: true\n');
  agent.model.rounds.push(
    {
      thinking: '想想。',
      text: '我来写。',
      tools: [{ name: 'write_file', args: { path: '周报.md', content: '# 周报' } }],
    },
    { text: '写好了。' },
  );
  const runId = await send('写周报');
  const { approval } = await event('approval');
  expect(approval.presentation).toMatchObject({ toolName: 'write_file', options: { length: 4 } });
  await framework.approvals.resolve(approval.id, '本次允许');
  const done = await event('done');

  expect(await readFile(join(agent.projectDir, '周报.md'), 'utf8')).toBe('# 周报');
  expect(events.filter(isTerminalEvent)).toHaveLength(1);
  expect(events.find((item) => item.type === 'file')).toMatchObject({ block: { name: '周报.md' } });
  const [question, answer] = await framework.chat.getMessages(conversationId, 0);
  expect([question!.id, answer!.id]).toEqual([`${runId}:user`, done.message!.id]);
  expect(textOf(answer)).toBe(streamedText());
  expect(textOf(answer)).toBe(textOf(done.message));
  expect(answer!.blocks[0]).toEqual({ type: 'thinking', text: streamedThinking() });
});

it('reads a file that the user has attached without asking, and no other file', async () => {
  await writeFile(join(agent.workspace, AGENT_CONFIG_FILE), 'permissions:\n  enabled: true\n');
  const [attached, other] = ['附件.txt', '附件.txt.bak'].map((name) => join(dirname(agent.projectDir), name));
  for (const path of [attached!, other!]) {
    await writeFile(path, '内容');
    agent.model.rounds.push({ tools: [{ name: 'read_file', args: { path } }] });
  }
  agent.model.rounds.push({ text: '看完了。' });
  await send('看看附件', [attached!]);
  const { approval } = await event('approval');
  expect(approval.presentation.commandText).toContain('附件.txt.bak');
  await framework.approvals.resolve(approval.id, '本次允许');
  await event('done');
  expect(events.filter(({ type }) => type === 'approval')).toHaveLength(1);
  expect(streamedText()).toBe('看完了。');
});

it('asks nothing in a turn with full access while the stricter profile of another one is in force', async () => {
  await writeFile(join(agent.workspace, AGENT_CONFIG_FILE), 'permissions:\n  enabled: true\n');
  const names = ['一.md', '二.md', '三.md'];
  for (const path of names) agent.model.rounds.push({ tools: [{ name: 'write_file', args: { path, content: path } }] });
  agent.model.rounds.push({ text: '都写好了。' });
  await send('写三个文件', [], 'full_access');
  await event('done');
  for (const name of names) expect(await readFile(join(agent.projectDir, name), 'utf8')).toBe(name);
  expect(events.filter(({ type }) => type === 'approval')).toEqual([]);
  expect(streamedText()).toBe('都写好了。');
});

it('resumes with the answer from the user', async () => {
  const question = { question: '颜色？', options: [{ label: '蓝' }, { label: '红' }] };
  agent.model.rounds.push({ tools: [{ name: 'ask_user', args: { questions: [question] } }] });
  await send('画图');
  const { prompt } = await event('ask-user');
  await framework.askUser.resolve(prompt.id, [
    { question: '颜色？', selected_options: ['红'], custom_input: '深一点' },
  ]);
  await event('done');
  expect(agent.model.requests.at(-1)!.messages.at(-1)!.content).toContain('红、深一点');
});

it('stops a running command', async () => {
  agent.model.rounds.push({
    tools: [{ name: 'run_command', args: { command: 'node -e "setTimeout(() => {}, 60000)"' } }],
  });
  await send('等待');
  await event('tool');
  await framework.chat.abort(conversationId);
  expect(events.filter(isTerminalEvent).map((item) => item.type)).toEqual(['aborted']);
  expect((await framework.chat.getMessages(conversationId, 0)).at(-1)).toMatchObject({ outcome: 'aborted' });
});

it('reports a refused turn and tolerates a corrupt frame', async () => {
  await expect(send('拒收')).rejects.toThrow('助手拒绝了这次请求');
  await send('坏帧');
  expect(textOf((await event('done')).message)).toBe('好的。');
});

it('ends the turn when the agent crashes, and reads it back after a restart', async () => {
  await send('崩溃');
  expect((await event('error')).error).toBe('连接断开');
  agent.start();
  const [, answer, failure] = await framework.chat.getMessages(conversationId, 0);
  expect(textOf(answer)).toBe(streamedText());
  expect(failure).toMatchObject({ outcome: 'error' });
});
