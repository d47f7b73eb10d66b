/*
 * Tests the whole framework against a scripted agent. A typical test sends through the framework,
 * takes the request with agent.next, answers with frames and compares the events that the sink
 * collected. Fresh state is built before each test, and the framework reads it through closures,
 * so a test can swap the agent, the permission step or the report sink after construction. Frames
 * arrive asynchronously, so a test has to wait with arrived or vi.waitFor before it looks at the
 * events.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ConversationReportSink } from '#core/reports';
import { TurnRegister } from '#core/turns';
import type { FrameworkHealth } from '#shared/agent/runtime';
import type { ChatSendOptions } from '#shared/chat/chat';
import { isTerminalEvent, type FrameworkEvent } from '#shared/chat/events';
import type { PermissionProfile } from '#shared/chat/permission';
import { RezuveVovizFramework } from './framework.ts';
import { ScriptedAgent, WITHOUT_FILE_CHECKS, WITHOUT_GATEWAY } from './testing/scripted-agent.ts';

let agent: ScriptedAgent;
let framework: RezuveVovizFramework;
let events: FrameworkEvent[];
let health: FrameworkHealth['phase'][];
let turns: TurnRegister;
let recordsDir: string;
/**
 * While true, the framework finds no agent and has to start one, which sets this back to false.
 */
let isAgentDown: boolean;
/**
 * The approvals that the framework has remembered and not withdrawn.
 */
let approved: object[];
/**
 * The result tells whether the profile changed something. After true, the agent is asked to reload
 * its permissions.
 */
let applyProfile: (profile: PermissionProfile) => Promise<boolean>;
let reportSink: Partial<ConversationReportSink> | undefined;

const silent = () => undefined;
/**
 * The register sees the event before it is recorded, so a test that finds an event in the list
 * also finds the register up to date.
 */
const onEvent = (event: FrameworkEvent) => {
  turns.observe(event);
  events.push(event);
};
const log = { info: silent, warn: silent, error: silent, writeAudit: silent };

// Rebuilds everything that tests change. The records directory is a real temporary one, because
// one test writes a file for the framework to read.
beforeEach(async () => {
  recordsDir = await mkdtemp(join(tmpdir(), 'framework-'));
  agent = new ScriptedAgent();
  [events, health, approved] = [[], [], []];
  turns = new TurnRegister();
  isAgentDown = false;
  applyProfile = async () => false;
  reportSink = undefined;
  framework = new RezuveVovizFramework({
    sink: { onEvent, onHealthChange: ({ phase }) => health.push(phase) },
    log,
    // Reads both variables at the time of the call, so a test can replace the agent after the
    // framework was built.
    getAgent: () => (isAgentDown ? undefined : agent.getAgent()),
    startAgent: async () => void (isAgentDown = false),
    turns,
    // Wrapped so that a function assigned later is used; passing applyProfile itself would fix the
    // one set above.
    applyPermissionProfile: (profile) => applyProfile(profile),
    approvals: {
      approve: async (approval) => void approved.push(approval),
      // Looks the approval up by identity, so it has to be the same object that was passed to
      // approve.
      withdraw: async (approval) => void approved.splice(approved.indexOf(approval), 1),
      isApproved: () => false,
    },
    chosenPermission: () => undefined,
    // The model tests rely on these entries: 'small' is the default and declares its input, 'old'
    // is marked gray, and any other name is absent from the catalog.
    getModelCatalog: () => ({
      defaultModel: 'small',
      models: [
        { value: 'small', input: ['text'] },
        { value: 'old', gray: true },
      ],
    }),
    sessionsDir: '/nowhere',
    // Undefined unless a test sets a sink. The cast covers that and partial sinks.
    reportSink: () => reportSink as ConversationReportSink,
    scheduling: { ...WITHOUT_GATEWAY, recordsDir },
    deleteConversations: async () => {},
    fileChecks: WITHOUT_FILE_CHECKS,
  });
});

// Disconnects before the directory is removed, so the framework doesn't outlive its records.
// Restoring the timers keeps fake ones out of the next test.
afterEach(async () => {
  await framework.disconnect();
  vi.useRealTimers();
  await rm(recordsDir, { recursive: true, force: true });
});

/**
 * Returns the pending promise, which settles after the agent accepts or refuses, so a test has to
 * answer the request before it awaits this. Without a signal from the caller, it gets one that
 * nothing aborts.
 */
function send(conversationId: string, requestId: string, options: Partial<ChatSendOptions> = {}, signal?: AbortSignal) {
  return framework.chat.send(
    conversationId,
    '你好',
    { permissionProfile: 'default', ...options },
    { requestId, signal: signal ?? new AbortController().signal },
  );
}

/** Starts a turn and has the agent accept it. */
async function start(conversationId = 'c1', requestId = 'r1') {
  // Not awaited yet, because the promise needs the acceptance two lines below. Awaiting it here
  // would wait until the admission timeout.
  const sending = send(conversationId, requestId);
  const request = await agent.next('chat.send');
  agent.accept(request);
  await sending;
  return request;
}

/**
 * Leaves out the change notices for conversations, so that tests can compare the exact sequence of
 * a turn.
 */
const turnEvents = () => events.filter((event) => event.type !== 'conversation-changed');
const ends = () => turnEvents().filter(isTerminalEvent);

/** Waits until all written frames have been delivered. */
const arrived = () => new Promise((resolve) => setImmediate(resolve));

type Request = Awaited<ReturnType<typeof start>>;

/**
 * The id is what the test later resolves. By default the question refers to the tool call t1 and
 * carries no arguments. Without a source it becomes an approval.
 */
function ask(request: Request, id: string, question: object = {}, source?: string): void {
  const asked = { question: '可以吗', tool_name: 'run_command', tool_call_id: 't1', ...question };
  agent.event(request, 'chat.ask_user_question', { request_id: id, source, questions: [asked] });
}

/**
 * Uses the same tool call id as ask, so the call can supply the command that a question left out.
 */
function call(request: Request, args: object): void {
  agent.event(request, 'chat.tool_call', { tool_call: { name: 'run_command', tool_call_id: 't1', arguments: args } });
}

describe('a turn', () => {
  test('streams agent events and ends with the answer', async () => {
    // Left pending so that the request can be inspected before the agent accepts it.
    const sending = send('c1', 'r1', { projectDir: '/p', interactionId: 'r1' });
    const request = await agent.next('chat.send');
    expect(request).toMatchObject({
      request_id: 'r1',
      session_id: 'c1',
      params: {
        query: '你好',
        content: '你好',
        model_name: 'small',
        model_input: ['text'],
        project_dir: '/p',
        cwd: '/p',
      },
      metadata: { interaction_id: 'r1', require_admission_ack: true },
    });
    agent.accept(request);
    agent.event(request, 'chat.reasoning', { text: '想' });
    agent.event(request, 'chat.delta', { text: '好' });
    // The arguments come as a JSON string here, while other tests send an object. The token has to
    // be masked in the event.
    const call = { name: 'run_command', tool_call_id: 't1', arguments: '{"command":"login --token abc"}' };
    agent.event(request, 'chat.tool_call', { tool_call: call });
    const failed = { tool_call_id: 't1', tool_name: 'run_command', result: 'x', is_error: true };
    agent.event(request, 'chat.tool_result', failed);
    // The empty second entry must not produce a file event, nor must the unknown event after it.
    // That is why 'file' is the last type awaited below.
    agent.event(request, 'chat.file', { files: [{ name: 'a.txt', path: '/p/a.txt' }, {}] });
    agent.event(request, 'chat.unknown', { text: '?' });
    await vi.waitFor(() => expect(events.at(-1)?.type).toBe('file'));
    // The agent's own message id is ignored: the finished message is named after the run,
    // 'r1:assistant'.
    agent.finish(request, { event_type: 'chat.final', message_id: 'other', content: '好' });
    // The send resolves with an assistant message that has no blocks yet; the text comes with the
    // events.
    expect(await sending).toMatchObject({ id: 'r1', conversationId: 'c1', role: 'assistant', blocks: [] });
    await arrived();

    const tool = { type: 'tool', toolCallId: 't1', toolName: 'run_command' };
    const blocks = [{ type: 'text', text: '好' }];
    expect(turnEvents()).toMatchObject([
      { type: 'thinking', delta: '想', conversationId: 'c1', runId: 'r1', seq: 1 },
      { type: 'delta', text: '好' },
      { ...tool, phase: 'start', input: { command: 'login --token ***' } },
      { ...tool, phase: 'result', output: 'x', isError: true },
      { type: 'file', block: { type: 'file', name: 'a.txt', url: '/p/a.txt' } },
      { type: 'done', runId: 'r1', message: { id: 'r1:assistant', role: 'assistant', blocks } },
    ]);
    // Ending the turn also has to clear it from the register, or the conversation would look busy.
    expect(framework.hasActiveRun()).toBe(false);
    expect(turns.all()).toEqual([]);
  });

  // Each case gives the final frame's body and the single event expected. ' Cancelled ' shows that
  // the code is trimmed and compared without case, and 5 that a numeric code becomes text.
  test.each<[string, object, object]>([
    ['an answer without content', { result: {} }, { type: 'done' }],
    ['an error as its result', { result: { event_type: 'chat.error', error: '坏' } }, { type: 'error', error: '坏' }],
    [
      'a failure',
      { code: 'chat.error', details: { code: 'E1', message: 'm', error: '坏' } },
      { type: 'error', error: '坏', errorCode: 'E1', errorMessage: 'm' },
    ],
    [
      'a full disk',
      { code: 'x', details: { error: 'ENOSPC: no space left on device, write' } },
      { type: 'error', error: '磁盘空间不足，请清理后重试' },
    ],
    ['a failure without a message', { code: 5 }, { type: 'error', error: '生成失败', errorCode: '5' }],
    ['a cancellation by the agent', { code: 'x', details: { code: ' Cancelled ' } }, { type: 'aborted' }],
  ])('ends once with %s', async (_case, body, end) => {
    const request = await start();
    agent.send(request, { is_final: true, body });
    // A second ending with an answer. The exact comparison below fails if it produces another
    // event.
    agent.finish(request, { event_type: 'chat.final', content: '晚了' });
    await arrived();
    expect(turnEvents()).toEqual([{ ...end, conversationId: 'c1', runId: 'r1' }]);
  });

  // An empty result normally ends a turn as done, as in the table above. After a mid-stream error
  // it has to fail with that error, unless an answer comes with it.
  test('warns of a mid-stream error, and fails only if no answer follows', async () => {
    const warning = { type: 'status', warning: '重试' };
    for (const [index, result] of [{}, { event_type: 'chat.final', content: '好' }].entries()) {
      const request = await start('c1', `r${index}`);
      agent.event(request, 'chat.error', { error: '重试' });
      agent.finish(request, result);
    }
    await arrived();
    expect(turnEvents()).toMatchObject([warning, { type: 'error', error: '重试' }, warning, { type: 'done' }]);
  });

  test('routes frames by request id, regardless of their session id', async () => {
    const [first, second] = [await start('c1', 'r1'), await start('c2', 'r2')];
    agent.event(second, 'chat.delta', { text: 'b' });
    agent.event(first, 'chat.delta', { text: 'a' });
    // Names session c2 but answers request r1. The expected list has it under r1, so the request
    // id decides.
    agent.send(first, { session_id: 'c2', body: { event_type: 'chat.delta', delta: { text: 'c' } } });
    agent.finish(second);
    await arrived();
    expect(turnEvents().map((event) => [event.type, 'runId' in event && event.runId])).toEqual([
      ['delta', 'r2'],
      ['delta', 'r1'],
      ['delta', 'r1'],
      ['done', 'r2'],
    ]);
  });

  // The set holds the single character '字' only if no event carries joined text, and the length
  // shows that no piece was merged or lost.
  test('forwards ten thousand deltas without accumulating their text', async () => {
    const request = await start();
    for (let piece = 0; piece < 10_000; piece += 1) agent.event(request, 'chat.delta', { text: '字' });
    await arrived();
    const texts = turnEvents().map((event) => 'text' in event && event.text);
    expect(texts).toHaveLength(10_000);
    expect(new Set(texts)).toEqual(new Set(['字']));
  });
});

describe('sending', () => {
  test('starts the agent if it is not running', async () => {
    isAgentDown = true;
    agent.finish(await start());
    await arrived();
    expect(ends()).toMatchObject([{ type: 'done', runId: 'r1' }]);
  });

  test('an agent that has exited is started again to read a history', async () => {
    await framework.connect();
    // The order matters: the old agent dies, the framework is told that none is running, and the
    // new agent has its response in place before the history is read.
    agent.die();
    isAgentDown = true;
    agent = new ScriptedAgent();
    agent.responses['history.get'] = { messages: [{ id: 'r1:user', role: 'user', content: '你好', timestamp: 1 }] };
    expect((await framework.chat.getHistoryPage('c1', { cursor: null, limit: 9 })).messages).toHaveLength(1);
  });

  test('a refused request rejects with the reason and starts no turn', async () => {
    // The expectation is attached before the agent refuses, so the rejection has a handler when it
    // happens. Awaiting here instead would block the refusal below.
    const refused = expect(send('c1', 'r1')).rejects.toMatchObject({ message: '[BUSY] 忙', code: 'FRAMEWORK_BUSY' });
    agent.fail(await agent.next('chat.send'), '忙', 'BUSY');
    await refused;
    expect(turnEvents()).toEqual([]);
    expect([framework.hasActiveRun(), turns.all()]).toEqual([false, []]);
    // The agent never took on the turn, so there is nothing to interrupt.
    expect(agent.requests.map((request) => request.method)).not.toContain('chat.interrupt');
  });

  // The disk message also has to replace the raw error when the request itself is refused, not
  // just when a turn fails.
  test('a full disk is reported in plain words', async () => {
    const refused = expect(send('c1', 'r1')).rejects.toThrow(/^磁盘空间不足/);
    agent.fail(await agent.next('chat.send'), 'ENOSPC: no space left on device, write', 'ENOSPC');
    await refused;
  });

  test('interrupts a turn that is accepted after the timeout', async () => {
    // Connects on real timers, so that the fake ones affect the request alone.
    await framework.connect();
    // Fakes only the timeout functions. setImmediate has to stay real, because arrived depends on
    // it.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const late = expect(send('c1', 'r1')).rejects.toMatchObject({ code: 'FRAMEWORK_ADMISSION_TIMEOUT' });
    const request = await agent.next('chat.send');
    // Thirty seconds without an acceptance reach the admission limit.
    await vi.advanceTimersByTimeAsync(30_000);
    await late;
    expect((await agent.next('chat.interrupt')).params).toEqual({ session_id: 'c1', request_id: 'r1' });
    // The agent accepts after the sender was already told of the timeout. A second interrupt has
    // to follow, and the text and the ending of that turn must stay out of the events.
    agent.accept(request);
    agent.event(request, 'chat.delta', { text: '晚了' });
    expect((await agent.next('chat.interrupt')).params).toEqual({ session_id: 'c1', request_id: 'r1' });
    agent.finish(request);
    await arrived();
    expect(turnEvents()).toEqual([]);
  });

  test('interrupts a cancelled request', async () => {
    const controller = new AbortController();
    const cancelled = expect(send('c1', 'r1', {}, controller.signal)).rejects.toThrow('任务已取消');
    // Waits until the request is out, so that this covers a cancellation in flight. The signal is
    // already aborted for r2, which therefore must not reach the agent at all.
    await agent.next('chat.send');
    controller.abort();
    await cancelled;
    expect((await agent.next('chat.interrupt')).params).toEqual({ session_id: 'c1', request_id: 'r1' });
    await expect(send('c1', 'r2', {}, controller.signal)).rejects.toThrow('任务已取消');
    expect(agent.requests.filter((request) => request.method === 'chat.send')).toHaveLength(1);
  });

  // The deletion outlasts its own call: a later send to the same conversation is treated as
  // cancelled.
  test('does not send to a deleted conversation', async () => {
    agent.responses['session.delete'] = { success: true };
    await framework.chat.deleteConversation('c1');
    await expect(send('c1', 'r1')).rejects.toThrow('任务已取消');
    expect(framework.hasActiveRun()).toBe(false);
  });

  // Sending anyway would run the message under permissions other than those chosen, so the failure
  // has to come before the request.
  test('does not send if the permission profile cannot be applied', async () => {
    applyProfile = async () => {
      throw new Error('权限模式未能生效');
    };
    await expect(send('c1', 'r1')).rejects.toThrow('权限模式未能生效');
    expect(agent.requests.map((request) => request.method)).not.toContain('chat.send');
  });

  test('applies the permission profile only once a starting agent has updated its settings', async () => {
    const applied: PermissionProfile[] = [];
    // push returns the new length, so this records the profile and reports a change in one step.
    applyProfile = async (profile) => applied.push(profile) > 0;
    // Holds back the connection acknowledgement, which the test writes by hand further down.
    agent.acknowledges = false;
    const started = start();
    // Lets the event loop run until the agent has received its authentication frame. At that point
    // the profile must not have been applied yet.
    while (agent.authFrames === 0) await arrived();
    expect(applied).toEqual([]);
    agent.write({ type: 'event', event: 'connection.ack' });
    await started;
    expect(applied).toEqual(['default']);
  });

  test('reloads agent permissions when they change', async () => {
    // The first turn runs with a step that reports no change, so the reload without scopes doesn't
    // come from permissions. The second turn reports one and adds the 'permissions' scope.
    await start('c1', 'r1');
    applyProfile = async (profile) => profile === 'default';
    await start('c2', 'r2');
    const scopes = agent.requests
      .filter((request) => request.method === 'agent.reload_config')
      .map((request) => request.params.reload_scopes);
    expect(scopes).toEqual([[], ['permissions']]);
  });

  // 'auto' resolves to the default model, the gray 'old' is sent without a name, and 'own' is
  // passed on although the catalog doesn't list it.
  test.each([
    ['auto', { model_name: 'small' }],
    ['old', {}],
    ['own', { model_name: 'own' }],
  ])('requests the model "%s" with %j', async (model, expected) => {
    // The agent doesn't accept this request, so the promise may reject later, for instance on
    // disconnect. The catch keeps that from failing the run.
    void send('c1', 'r1', { model }).catch(silent);
    const { params } = await agent.next('chat.send');
    const { model_name: name } = params;
    // Turns a missing name into an empty object, to match the table.
    expect(name ? { model_name: name } : {}).toEqual(expected);
  });
});

describe('stopping', () => {
  test('ends the turn once the agent has confirmed', async () => {
    const request = await start();
    agent.event(request, 'chat.delta', { text: 'a' });
    await framework.chat.abort('c1');
    // Text that arrives after the stop is dropped. The turn ends when the agent's cancellation
    // comes in, as aborted rather than as an error.
    agent.event(request, 'chat.delta', { text: 'b' });
    agent.fail(request, '任务已取消', 'cancelled');
    await arrived();
    expect(turnEvents().map((event) => event.type)).toEqual(['delta', 'aborted']);
    expect((await agent.next('chat.interrupt')).params).toEqual({ session_id: 'c1', request_id: 'r1' });
  });

  test('rejects if the agent refuses to stop, and keeps the turn and its approval open', async () => {
    agent.responses['chat.interrupt'] = { success: false, error: '不能停' };
    const request = await start();
    ask(request, 'q1');
    await expect(framework.chat.abort('c1')).rejects.toThrow('不能停');
    expect(framework.approvals.list()).toHaveLength(1);
    // The stream ends, but the question is still open, so the turn has to stay open too.
    agent.finish(request);
    await arrived();
    expect(ends()).toEqual([]);
  });

  // Three aborts lead to two interrupts. The first names r1, which was in flight. The second only
  // cancels r2 before it is sent. The third finds nothing pending and sends an interrupt without a
  // request id.
  test('interrupts an in-flight request, but not one that was never sent', async () => {
    const rejected = expect(send('c1', 'r1')).rejects.toThrow('任务已取消');
    await agent.next('chat.send');
    await framework.chat.abort('c1');
    await rejected;
    const unsent = expect(send('c1', 'r2')).rejects.toThrow('任务已取消');
    await framework.chat.abort('c1');
    await unsent;
    await framework.chat.abort('c1');
    const interrupts = agent.requests.filter((request) => request.method === 'chat.interrupt');
    expect(interrupts.map((request) => request.params.request_id)).toEqual(['r1', undefined]);
    // The sender learns it from the rejection.
    expect(turnEvents()).toEqual([]);
  });

  // Each row gives a way to end the turns and the type of ending expected: an error when the
  // connection is lost, aborted when the conversation is deleted.
  test.each<[string, () => unknown, string]>([
    ['the agent dies', () => agent.die(), 'error'],
    ['the framework disconnects', () => framework.disconnect(), 'error'],
    [
      'their conversations are deleted',
      () => ['c1', 'c2'].map((id) => framework.chat.deleteConversation(id)),
      'aborted',
    ],
  ])('all turns end once when %s', async (_case, happen, type) => {
    agent.responses['session.delete'] = { success: true };
    // Sets up both kinds of open turn: c1 has finished its stream and waits for an answer, while
    // c2 is still streaming.
    const first = await start('c1', 'r1');
    ask(first, 'q1');
    agent.finish(first);
    await start('c2', 'r2');
    happen();
    await vi.waitFor(() => expect(ends()).toHaveLength(2));
    // Disconnecting once more must not end the turns a second time, and it brings the health to
    // 'stopped' in the deletion case as well.
    await framework.disconnect();
    // Sorted because the order in which the turns end isn't part of the rule.
    expect(ends().toSorted((a, b) => a.conversationId.localeCompare(b.conversationId))).toMatchObject([
      { type, conversationId: 'c1', runId: 'r1' },
      { type, conversationId: 'c2', runId: 'r2' },
    ]);
    expect(framework.approvals.list()).toEqual([]);
    expect(health).toEqual(['connecting', 'running', 'stopped']);
  });
});

test('an agent that leaves requests unanswered is reported until it responds again', async () => {
  await framework.connect();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const stopping = expect(framework.chat.abort('c1')).rejects.toThrow('RPC 超时');
  // Without a response the interrupt stays unanswered and runs into the RPC timeout.
  delete agent.responses['chat.interrupt'];
  await agent.next('chat.interrupt');
  await vi.advanceTimersByTimeAsync(15_000);
  await stopping;
  // After the timeout the framework sends a session.list of its own. Leaving that unanswered for
  // eight more seconds turns the health to 'error'.
  await agent.next('session.list');
  await vi.advanceTimersByTimeAsync(8_000);
  expect(health).toEqual(['connecting', 'running', 'error']);
  // From here on the agent answers, and a further attempt within two seconds brings the health
  // back to 'running'.
  agent.responses['session.list'] = {};
  await vi.advanceTimersByTimeAsync(2_000);
  await vi.waitFor(() => expect(health.at(-1)).toBe('running'));
});

// The deletion returns while no agent is connected, yet its request still has to reach the agent
// once that has started.
test('a deletion before the first connection waits for the agent to start', async () => {
  isAgentDown = true;
  agent.responses['session.delete'] = { success: true };
  await framework.chat.deleteConversation('c1');
  expect((await agent.next('session.delete')).params).toEqual({ session_id: 'c1' });
});

test('delays stream events until a multi-page history read has finished', async () => {
  const turn = await start();
  // The checks run at the moment the read resolves: both messages are there and no event has been
  // delivered. Checking later could miss an event that came too early.
  const reading = framework.chat.getHistoryPage('c1', { cursor: null, limit: 1 }).then(({ messages }) => {
    expect(messages).toHaveLength(2);
    expect(turnEvents()).toEqual([]);
  });
  const record = (role: string, at: number) => ({ id: `r1:${role}`, role, content: role, timestamp: at });
  const newest = await agent.next('history.get');
  // The first page says that there is more, so the framework asks again by itself. This opens the
  // gap in which the delta below arrives.
  agent.finish(newest, { messages: [record('assistant', 2)], next_cursor: 'older', has_more: true });
  const rest = await agent.next('history.get');
  agent.event(turn, 'chat.delta', { text: '接着' });
  await arrived();
  agent.finish(rest, { messages: [record('user', 1)], has_more: false });
  await reading;
  // The delta was held back, not lost, and follows once the read is over.
  await vi.waitFor(() => expect(turnEvents()).toMatchObject([{ type: 'delta', text: '接着' }]));
});

// The agent's timestamps are in seconds and the runs' in milliseconds. The newest page starts at
// 4000 and takes 'last' at 4500. The next starts at 3000, so 'between' at 2500 isn't on it, and r3
// is already recorded by the agent. The oldest page takes what is left, sorted: 500, 1000, 2500.
test('a scheduled run that the agent has not recorded is on the page of its time', async () => {
  const run = (runId: string, finishedAt: number) => {
    return { runId, userPrompt: '写周报', startedAt: finishedAt - 1, assistantText: '忙', finishedAt, failed: true };
  };
  const runs = [run('first', 500), run('between', 2500), run('r3', 3500), run('last', 4500)];
  // Written before the first read, keyed by conversation, in the directory given to the framework
  // as recordsDir.
  await writeFile(join(recordsDir, 'cron-transcripts.json'), JSON.stringify({ c1: { runs } }));
  const read = async (cursor: string | null, questions: [string, number][], next_cursor = '') => {
    const messages = questions.map(([id, timestamp]) => ({ id: `${id}:user`, role: 'user', content: '问', timestamp }));
    agent.responses['history.get'] = { messages, next_cursor, has_more: next_cursor !== '' };
    const page = await framework.chat.getHistoryPage('c1', { cursor, limit: 9 });
    const asked = page.messages.filter(({ role }) => role === 'user');
    // Reduces ids such as 'r4:user' to the run id, so that the agent's messages and the added runs
    // can be compared in one list.
    return { cursor: page.nextCursor, asked: asked.map(({ id }) => id.split(':')[0]) };
  };
  const newest = await read(null, [['r4', 4]], 'older');
  expect(newest.asked).toEqual(['r4', 'last']);
  const older = await read(newest.cursor, [['r3', 3]], 'oldest');
  expect(older.asked).toEqual(['r3']);
  const oldest = await read(older.cursor, [['r1', 1]]);
  expect(oldest.asked).toEqual(['first', 'r1', 'between']);
});

describe('an agent question', () => {
  test('pauses the turn until it is answered, then resumes it', async () => {
    const request = await start();
    ask(request, 'q1', { tool_args: { command: 'ls' } });
    // Ends the stream but not the turn, which now waits for the user.
    agent.finish(request, { event_type: 'chat.waiting' });
    await arrived();
    const [approval] = framework.approvals.list();
    expect(approval).toMatchObject({
      id: 'q1',
      conversationId: 'c1',
      presentation: { kind: 'exec', title: '权限审批', commandText: 'ls', toolCallId: 't1' },
    });
    expect(approval!.presentation.options.map((option) => option.label)).toContain('拒绝');
    expect(turns.get('r1')?.state).toBe('waiting');

    // Not awaited, so that the next check sees the state before the agent has replied.
    const resolved = framework.approvals.resolve('q1', '拒绝');
    // The agent may use a skill before it has confirmed the answer.
    expect(turns.get('r1')?.state).toBe('working');
    await resolved;
    // Answering the same question again has to do nothing. The count at the end shows two
    // chat.send requests, the message and one answer.
    await framework.approvals.resolve('q1', '拒绝');
    const answer = await agent.next('chat.send');
    // An answer travels as a chat.send with an empty query. It names the question it belongs to
    // and keeps the model of the turn.
    expect(answer.params).toMatchObject({
      session_id: 'c1',
      model_name: 'small',
      query: '',
      request_id: 'q1',
      source: 'permission_interrupt',
      answers: [{ selected_options: ['拒绝'] }],
    });
    expect(framework.approvals.list()).toEqual([]);
    agent.accept(answer);
    agent.event(answer, 'chat.delta', { text: '好' });
    agent.finish(answer, { event_type: 'chat.final', content: '好' });
    await arrived();
    // What the answer's own request streams still belongs to run r1. The notice of the refusal
    // comes from the framework, as the agent didn't send it.
    expect(turnEvents()).toMatchObject([
      { type: 'approval' },
      { type: 'delta', text: '已拒绝该操作。\n\n', runId: 'r1' },
      { type: 'delta', text: '好', runId: 'r1' },
      { type: 'done', runId: 'r1' },
    ]);
    expect(agent.requests.filter((sent) => sent.method === 'chat.send')).toHaveLength(2);
  });

  test.each(['the first stream', 'the answer'])(
    'answered mid-stream ends the turn after both streams finish, %s last',
    async (last) => {
      const first = await start();
      // This source makes it a prompt instead of an approval. The option '?' isn't an object and
      // is dropped, and the other one uses its value as label.
      ask(first, 'q1', { multiple: true, options: ['?', { value: 'a' }] }, 'ask_user_interrupt');
      await arrived();
      expect(framework.askUser.list()).toMatchObject([
        { questions: [{ question: '可以吗', multiSelect: true, options: [{ label: 'a', value: 'a' }] }] },
      ]);
      await framework.askUser.resolve('q1', [{ question: '可以吗', selected_options: ['a'] }]);
      const second = await agent.next('chat.send');
      agent.event(first, 'chat.delta', { text: '继续' });
      // Finishes the two streams in either order. Before each one there must be no ending yet, so
      // only the last to finish may end the turn.
      for (const request of last === 'the answer' ? [first, second] : [second, first]) {
        expect(ends()).toEqual([]);
        agent.finish(request);
        await arrived();
      }
      expect(ends()).toMatchObject([{ type: 'done', runId: 'r1' }]);
    },
  );

  test('stays open when its answer could not be sent, and is not remembered', async () => {
    const request = await start();
    ask(request, 'q1');
    agent.finish(request);
    await arrived();
    // Closing the agent's input makes the answer impossible to send.
    agent.child.stdin.end();
    await expect(framework.approvals.resolve('q1', '永久记住')).rejects.toMatchObject({ code: 'NOT_CONNECTED' });
    // The user chose to remember the approval, but an answer that never arrived must leave nothing
    // remembered and the question open for another try.
    expect([framework.approvals.list().length, approved]).toEqual([1, []]);
    expect(ends()).toEqual([]);
  });

  // The new message replaces the waiting turn: r1 ends as aborted and its question goes with it.
  test('is dropped when the user sends another message', async () => {
    const request = await start('c1', 'r1');
    ask(request, 'q1');
    agent.finish(request);
    await start('c1', 'r2');
    expect(framework.approvals.list()).toEqual([]);
    expect(ends()).toMatchObject([{ type: 'aborted', runId: 'r1' }]);
  });

  test('asked twice keeps the turn open until both are answered', async () => {
    const request = await start();
    ask(request, 'q1');
    ask(request, 'q2');
    agent.finish(request);
    await arrived();
    await framework.approvals.resolve('q1', '本次允许');
    // The first answer's stream ends by waiting again, because q2 is still open. The turn may
    // finish only after the second answer.
    agent.finish(await agent.next('chat.send'), { event_type: 'chat.waiting' });
    await arrived();
    expect(ends()).toEqual([]);
    await framework.approvals.resolve('q2', '本次允许');
    agent.finish(await agent.next('chat.send'), { event_type: 'chat.final', content: '好' });
    await arrived();
    expect(ends()).toMatchObject([{ type: 'done' }]);
  });

  test('is completed once by a later tool call, also on other devices', async () => {
    const onAskUser = vi.fn<ConversationReportSink['onAskUser']>();
    // A minimal sink for other devices, in which only the question callback is recorded.
    reportSink = { beginTurn: () => 's1', onAskUser, clearAskUser: silent, onDelta: silent, endTurn: silent };
    const request = await start();
    ask(request, 'q1');
    // Fills in the command that the question lacked, so the approval is shown again with its
    // details. The next call has the same id but comes second, and must not replace what the user
    // sees.
    call(request, { command: 'alias token="rm a"', call_goal: '看看' });
    call(request, { command: 'ls', call_goal: '只读' });
    await arrived();
    const shown = turnEvents().flatMap((event) => (event.type === 'approval' ? [event.approval.presentation] : []));
    expect(shown).toMatchObject([
      { commandText: '可以吗' },
      { commandText: 'alias token="rm a"', commandPreview: 'alias token=***', callGoal: '看看' },
    ]);
    // The other devices get the same two steps: first the bare question, then the question with
    // its command.
    const reported = onAskUser.mock.calls.flatMap(([{ questions }]) => questions.map(({ question }) => question));
    expect(reported).toEqual(['可以吗', '可以吗\nalias token="rm a"']);
  });

  test('shows all calls that one answer holds for', async () => {
    const request = await start();
    // One request with two questions. The first brings its arguments, while the second has to get
    // them from the call t1 that follows.
    const questions = [
      { question: '可以吗', tool_name: 'write_file', tool_call_id: 't0', tool_args: { path: 'a' } },
      { question: '可以吗', tool_name: 'run_command', tool_call_id: 't1' },
    ];
    agent.event(request, 'chat.ask_user_question', { request_id: 'q1', questions });
    call(request, { command: 'rm a' });
    // Reuses the id t1 after its command is known, so the list below must still show 'rm a'.
    call(request, { command: 'ls' });
    await arrived();
    const [approval] = framework.approvals.list();
    const calls = [{ write_file: { path: 'a' } }, { run_command: { command: 'rm a' } }];
    // With several calls, the command text is a JSON list with one entry per call, keyed by tool
    // name.
    expect(JSON.parse(approval!.presentation.commandText!)).toEqual(calls);
    await framework.approvals.resolve('q1', '永久记住');
    expect(approved).toEqual([{}]);
  });

  // The user must be able to rely on the command shown. A question that came with arguments
  // therefore keeps them and takes neither the command nor the goal of a later call.
  test('keeps what it shows if a call with the same id follows', async () => {
    const request = await start();
    ask(request, 'q1', { tool_args: { command: 'rm a' } });
    const args = { command: 'ls', call_goal: '只读' };
    call(request, args);
    ask(request, 'q2', { tool_args: args });
    await arrived();
    const [first, second] = framework.approvals.list();
    expect(first?.presentation).toMatchObject({ commandText: 'rm a', toolCallId: 't1' });
    expect(first?.presentation.callGoal).toBeUndefined();
    // The id t1 already belongs to the first approval, so the second is shown under its own
    // request id, q2.
    expect(second?.presentation).toMatchObject({ commandText: 'ls', toolCallId: 'q2' });
  });

  // The counts are the approvals and prompts expected for each source. The made-up
  // 'some_interrupt' shows that an unknown source falls back to an approval.
  test.each([
    ['evolution_interrupt', 1, 0],
    ['confirm_interrupt', 0, 1],
    ['some_interrupt', 1, 0],
  ])('from "%s" creates %i approvals and %i prompts', async (source, approvals, prompts) => {
    ask(await start(), 'q1', {}, source);
    await arrived();
    expect([framework.approvals.list().length, framework.askUser.list().length]).toEqual([approvals, prompts]);
  });
});
