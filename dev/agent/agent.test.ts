/*
 * Runs the installed agent as a child process and checks it from outside, through framed messages
 * on stdin and stdout, its files and the requests it makes to a scripted model. Each test gets its
 * own workspace, project folder, model server and connected agent, while the installed program is
 * shared. Tests queue model responses first, then start a chat and wait for particular frames.
 * Received frames are kept for the life of a connection, so a wait can also be met by one that
 * arrived earlier.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, statSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { type Socket, createConnection } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { AGENT_CONFIG_FILE, AGENT_ENV_FILE, TEMPLATE_STAMP_FILE } from '#shared/agent/agent-files';
import { programCommand } from '#shared/agent/program-command';
import { encodeFrame, type FrameCodecError, FrameDecoder } from '#shared/lib/frame-codec';
import type { AgentRecord } from './agent-record.ts';
import { installTestAgent, startScriptedModel, type ScriptedModel } from './testing/programs.ts';

/**
 * The connection acknowledgement arrives without a body, which is why predicates that look at all
 * frames use optional chaining on it.
 */
interface Frame {
  type?: string;
  event?: string;
  request_id?: string;
  is_final?: boolean;
  status?: string;
  body: { event_type?: string; delta?: Record<string, unknown>; result?: Record<string, never>; code?: string };
}

/** Spawns the agent and talks to it as the desktop app does. */
class Desktop {
  readonly child: ChildProcess;
  readonly frames: Frame[] = [];
  badFrames = 0;
  #next = 0;
  /**
   * Holds a single waiter. A second wait begun while one is pending would replace it, so calls to
   * until have to be awaited one after another.
   */
  #wake: () => void = () => undefined;

  constructor(program: string, workspace: string) {
    this.child = spawn(...programCommand(program, ['--desktop-run-agent', '--port', '0', '--desktop-secrets-stdin']), {
      cwd: workspace,
    });
    const decoder = new FrameDecoder();
    // A decoding error carries the frames read before the bad one. They are kept, and feeding an
    // empty chunk lets the decoder go on with what is still buffered behind it.
    const feed = (chunk: Buffer): void => {
      try {
        this.frames.push(...(decoder.feed(chunk) as Frame[]));
      } catch (error) {
        this.badFrames++;
        this.frames.push(...((error as FrameCodecError).values as Frame[]));
        feed(Buffer.alloc(0));
      }
      this.#wake();
    };
    this.child.stdout!.on('data', feed);
    // The secrets have to be the first frame on stdin, before the auth frame that uses the same
    // token.
    this.send({ e2aToken: 'e2a_1', proxyKey: 'proxy-1' });
  }

  send(frame: object): void {
    this.child.stdin!.write(encodeFrame(frame));
  }

  async connect(): Promise<this> {
    this.send({ type: 'auth', token: 'e2a_1' });
    await this.until((frame) => frame.event === 'connection.ack');
    return this;
  }

  /**
   * Searches from the oldest frame each time and returns the first match ever received, so waiting
   * for a second similar frame needs a predicate that excludes the first. It has no timeout of its
   * own; a frame that never comes ends in the test's timeout.
   */
  async until(matches: (frame: Frame) => boolean | undefined): Promise<Frame> {
    for (;;) {
      const found = this.frames.find(matches);
      if (found) return found;
      await new Promise<void>((resolve) => (this.#wake = resolve));
    }
  }

  /** Sends a request and resolves with its final frame. */
  async request(method: string, params: object, metadata?: object): Promise<Frame> {
    const id = this.start(method, params, metadata);
    return this.until((frame) => frame.request_id === id && frame.is_final);
  }

  /**
   * Ids run r1, r2 and so on, and start over with each new Desktop.
   */
  start(method: string, params: object, metadata?: object): string {
    const id = `r${++this.#next}`;
    this.send({ request_id: id, method, params, metadata });
    return id;
  }

  /**
   * Lists event types in order of arrival, with undefined for frames that have none.
   */
  events(requestId: string): (string | undefined)[] {
    return this.frames.filter((frame) => frame.request_id === requestId).map((frame) => frame.body.event_type);
  }

  /**
   * The agent returns the newest record first, so the page is reversed to read in the order things
   * happened.
   */
  async history(): Promise<AgentRecord[]> {
    const page = await this.request('history.get', { session_id: 's1', cursor: null, limit: 100 });
    return (page.body.result as unknown as { messages: AgentRecord[] }).messages.reverse();
  }
}

let root: string;
let program: string;
let model: ScriptedModel;
let workspace: string;
let projectDir: string;
let desktop: Desktop;
let runs = 0;

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'agent-'));
  program = await installTestAgent(root);
});
afterAll(() => rm(root, { recursive: true, force: true }));

beforeEach(async () => {
  model = await startScriptedModel();
  workspace = join(root, `workspace-${++runs}`);
  projectDir = join(root, `project-${runs}`);
  await mkdir(workspace);
  await mkdir(projectDir);
  // Must be written before the agent starts, so that it finds the address of this test's model
  // server.
  await writeFile(join(workspace, AGENT_ENV_FILE), `API_BASE="${model.apiBase}"\nMODEL_NAME="small"\n`);
  desktop = await new Desktop(program, workspace).connect();
});
afterEach(async () => {
  desktop.child.kill('SIGKILL');
  await model.close();
});

/**
 * All chats use the conversation s1, so a test that sends two of them exercises the rules for a
 * busy conversation. The acknowledgement is requested so that acceptance shows up as an event.
 */
function chat(query: string): string {
  const params = { session_id: 's1', query, project_dir: projectDir };
  return desktop.start('chat.send', params, { require_admission_ack: true });
}

function end(requestId: string): Promise<Frame> {
  return desktop.until((frame) => frame.request_id === requestId && frame.is_final);
}

function question(source: string): Promise<Frame> {
  return desktop.until((frame) => frame.body?.delta?.source === source);
}

/**
 * Sends the question's id inside the params and returns the id of the new request, under which the
 * resumed turn delivers its final frame.
 */
function answer(asked: Frame, ...labels: string[]): string {
  const answers = [{ question: '', selected_options: labels }];
  return desktop.start('chat.send', { session_id: 's1', query: '', request_id: asked.body.delta!.request_id, answers });
}

describe('the agent executable', () => {
  it('is installed with a matching checksum', async () => {
    const digest = createHash('sha256')
      .update(await readFile(program))
      .digest('hex');
    expect(await readFile(`${program}.sha256`, 'utf8')).toBe(digest);
  });

  it('updates its configuration and keeps changes made by the user', async () => {
    const config = join(workspace, AGENT_CONFIG_FILE);
    expect(await readFile(config, 'utf8')).toContain('permission_mode: strict');
    await writeFile(config, 'language: zh\n');
    // With an outdated stamp, the next start has to add the missing permissions section while
    // leaving the user's language line first.
    await writeFile(join(workspace, TEMPLATE_STAMP_FILE), 'older');
    desktop.child.kill('SIGKILL');
    desktop = await new Desktop(program, workspace).connect();
    expect(await readFile(config, 'utf8')).toMatch(/^language: zh\npermissions:/);
  });

  it.each([
    ['a wrong token', { type: 'auth', token: 'e2a_2' }],
    ['a request before the token', { request_id: 'r', method: 'initialize', params: {} }],
  ])('exits on %s', async (_case, frame) => {
    // Skips connect(), which would send the valid token. The expected pair is exit code 1 and no
    // signal.
    const intruder = new Desktop(program, workspace);
    intruder.send(frame);
    expect(await once(intruder.child, 'exit')).toEqual([1, null]);
  });
});

/** Retries, because the socket file exists shortly before the server listens. */
async function connectTo(pipe: string): Promise<Socket> {
  for (;;) {
    const socket = createConnection(pipe);
    // A failed connection makes once() reject, so both outcomes are mapped to a boolean and a
    // failure leads to another try with a new socket.
    const isConnected = await once(socket, 'connect').then(
      () => true,
      () => false,
    );
    if (isConnected) return socket;
    await sleep(10);
  }
}

it('runs as the gateway until stdin closes', async () => {
  // Windows needs a name in the pipe namespace, made distinct by the process id. Elsewhere the
  // socket file sits in the temporary folder and is removed with it.
  const pipe = process.platform === 'win32' ? `\\\\.\\pipe\\cron-${process.pid}` : join(root, 'cron.sock');
  const gateway = spawn(...programCommand(program, ['--desktop-run-gateway', '--desktop-secrets-stdin']), {
    cwd: workspace,
  });
  gateway.stdin.write(encodeFrame({ e2aToken: 'e2a_1', pipes: { cron: pipe } }));
  const channel = await connectTo(pipe);
  channel.write(encodeFrame({ type: 'auth', token: 'e2a_1' }));
  const [answer] = (await once(channel, 'data')) as [Buffer];
  expect(new FrameDecoder().feed(answer)).toEqual([{ type: 'event', event: 'connection.ack' }]);
  const intruder = createConnection(pipe);
  intruder.write(encodeFrame({ type: 'auth', token: 'e2a_2' }));
  // A wrong token costs only that connection. The gateway itself keeps running and still exits
  // with code 0 once stdin ends.
  await once(intruder, 'close');
  gateway.stdin.end();
  expect(await once(gateway, 'exit')).toEqual([0, null]);
});

describe('a turn', () => {
  it('streams reasoning, tool calls and text, asks before writing, and records everything', async () => {
    // Each entry is one model response. The second is requested after the tool result, and its
    // think tags must come out as a separate reasoning record.
    model.rounds.push(
      {
        thinking: '先写文件。',
        text: '我来写。',
        tools: [{ name: 'write_file', args: { path: 'a.txt', content: '你好' } }],
      },
      { text: '<think>1 < 2。</think>写好了。' },
    );
    const first = chat('写一个文件');
    const asked = await question('permission_interrupt');
    // The request that led to the question gets its own final frame while the turn waits. The file
    // must not exist yet at that point.
    await end(first);
    expect(existsSync(join(projectDir, 'a.txt'))).toBe(false);
    const second = answer(asked, '本次允许');
    const final = await end(second);

    expect(desktop.events(first)[0]).toBe('chat.accepted');
    // The message id still comes from the first request although the answer finished the turn, and
    // the texts of both rounds are joined by a blank line.
    expect(final.body.result).toEqual({
      event_type: 'chat.final',
      message_id: `${first}:assistant`,
      content: '我来写。\n\n写好了。',
    });
    expect(await readFile(join(projectDir, 'a.txt'), 'utf8')).toBe('你好');
    expect((await desktop.history()).map((r) => [r.event_type, r.content ?? r.result])).toEqual([
      ['chat.user', '写一个文件'],
      ['chat.reasoning', '先写文件。'],
      ['chat.delta', '我来写。'],
      ['chat.tool_call', undefined],
      ['chat.tool_result', `已写入 ${join(projectDir, 'a.txt')}`],
      ['chat.file', undefined],
      ['chat.reasoning', '1 < 2。'],
      ['chat.delta', '\n\n写好了。'],
      ['chat.final', undefined],
    ]);
    expect(model.requests[1]!.messages.map((m) => m.role)).toEqual(['system', 'user', 'assistant', 'tool']);
  });

  it('skips a denied tool call and stops asking once approval is remembered', async () => {
    const run = { tools: [{ name: 'run_command', args: { command: 'echo x >> ran' } }] };
    // Three identical calls: the first is denied, the second is approved for the session, and the
    // third must run without a question.
    model.rounds.push(run, run, run);
    chat('运行');
    const refused = await question('permission_interrupt');
    answer(refused, '拒绝');
    const again = await desktop.until((f) => f.body?.delta?.source === 'permission_interrupt' && f !== refused);
    expect(existsSync(join(projectDir, 'ran'))).toBe(false);
    await end(answer(again, '会话内记住'));
    // Two lines mean the denied call wrote nothing and the other two wrote one each. The pattern
    // allows the trailing space and carriage return that the Windows shell adds.
    expect(await readFile(join(projectDir, 'ran'), 'utf8')).toMatch(/^(x ?\r?\n){2}$/);
    const results = (await desktop.history()).filter((r) => r.event_type === 'chat.tool_result');
    expect(results.map((r) => [r.result, r.is_error])).toEqual([
      ['用户拒绝', true],
      ['（没有输出）', undefined],
      ['（没有输出）', undefined],
    ]);
    expect(new Set(results.map((r) => r.tool_call_id)).size).toBe(3);
  });

  it('asks before each write to its own folder, even if writing is remembered or allowed', async () => {
    const write = (path: string) => ({ tools: [{ name: 'write_file', args: { path, content: 'language: zh' } }] });
    const own = join(workspace, AGENT_CONFIG_FILE);
    // The first approval covers ordinary writes, yet the agent's own configuration file still
    // brings up a question, and does so again after that one is remembered too.
    model.rounds.push(write('a.txt'), write(own), write(own));
    chat('写文件');
    const asked: Frame[] = [];
    const asks = async () => {
      const next = await desktop.until((f) => f.body?.delta?.source === 'permission_interrupt' && !asked.includes(f));
      asked.push(next);
      return next;
    };
    for (const choice of ['会话内记住', '会话内记住']) answer(await asks(), choice);
    await end(answer(await asks(), '拒绝'));

    // Even with permissions switched off in the configuration, the write to this file must lead to
    // a question, or the last wait never finishes.
    await writeFile(own, 'permissions:\n  enabled: false\n');
    model.rounds.push(write(own));
    chat('再写一次');
    await asks();
  });

  it('passes the answers of the user to the model', async () => {
    model.rounds.push({ tools: [{ name: 'ask_user', args: { questions: [{ question: '哪种颜色？' }] } }] });
    chat('画图');
    await end(answer(await question('ask_user_interrupt'), '蓝色'));
    expect(model.requests[1]!.messages.at(-1)!.content).toContain('蓝色');
  });

  describe.runIf(process.platform === 'linux')('with a command running in the background', () => {
    // Gives 0 while the file does not exist, so callers can poll it without handling an error.
    const size = () => statSync(join(projectDir, 'beat'), { throwIfNoEntry: false })?.size ?? 0;
    let turn: string;

    beforeEach(async () => {
      await writeFile(join(workspace, AGENT_CONFIG_FILE), 'permissions:\n  enabled: false\n');
      // The loop is a child of the shell, so killing only the shell would leave it writing. The
      // growing file shows whether it is still alive.
      const command = '(while :; do echo x >> beat; sleep 0.01; done) & wait';
      model.rounds.push({ tools: [{ name: 'run_command', args: { command } }] });
      turn = chat('等待');
      // Waits until the loop has really started, so that the tests stop a running command.
      while (size() === 0) await sleep(10);
    });

    it('kills the command before it confirms the interrupt', async () => {
      const interrupted = await desktop.request('chat.interrupt', { session_id: 's1', request_id: turn });
      // Measured after the interrupt was confirmed. A surviving loop would add a two-byte line
      // roughly every 10 ms, which the 100 ms pause below would reveal.
      const before = size();
      expect(interrupted.body.result).toEqual({ success: true });
      expect((await end(turn)).body.code).toBe('cancelled');
      // The interrupted call still gets a result, so its record in the history is not left without
      // one.
      expect((await desktop.history()).slice(-2)).toMatchObject([
        { event_type: 'chat.tool_result', result: '[cancelled]', is_error: true },
        { event_type: 'chat.aborted' },
      ]);
      await sleep(100);
      expect(size()).toBe(before);
    });

    it('ends the command when the agent is killed', async () => {
      desktop.child.kill('SIGKILL');
      // Ends when two readings 200 ms apart are equal. The start value of -1 forces at least one
      // full pause, and a loop that survives runs the test into its timeout.
      for (let before = -1; before !== size(); await sleep(200)) before = size();
    });
  });

  it('fails when the model stream is cut off and keeps the partial text', async () => {
    model.rounds.push({ text: '第一步，', breaks: true });
    const final = await end(chat('讲讲'));
    expect(final.status).toBe('failed');
    expect((await desktop.history()).map((r) => r.event_type)).toEqual(['chat.user', 'chat.delta', 'chat.error']);
  });

  it('is recorded as failed after the agent crashes mid-turn', async () => {
    model.rounds.push({ text: '说到一半', hangs: true });
    chat('讲讲');
    // Waits for the last character, so the whole text has been streamed before the process is
    // killed.
    await desktop.until((frame) => frame.body?.delta?.text === '半');
    desktop.child.kill('SIGKILL');
    desktop = await new Desktop(program, workspace).connect();
    // The killed process had no chance to close the turn, yet after the restart the history must
    // end with an error, and the streamed pieces must form one record.
    expect((await desktop.history()).map((r) => r.event_type)).toEqual(['chat.user', 'chat.delta', 'chat.error']);
    expect((await desktop.history())[1]!.content).toBe('说到一半');
  });
});

describe('fault injection', () => {
  it('crashes mid-turn', async () => {
    chat('崩溃');
    // Windows reports a killed process as exit code 1, other systems as a signal.
    expect(await once(desktop.child, 'exit')).toEqual(process.platform === 'win32' ? [1, null] : [null, 'SIGKILL']);
    expect(desktop.frames.at(-1)!.body.event_type).toBe('chat.delta');
  });

  it('rejects a turn', async () => {
    const refused = chat('拒收 这一轮');
    expect((await end(refused)).body.code).toBe('REFUSED');
    // The only frame is the final one, so no acceptance was sent.
    expect(desktop.events(refused)).toHaveLength(1);
  });

  it('never starts a turn that was interrupted before it was accepted', async () => {
    const late = chat('迟收 1');
    await desktop.request('chat.interrupt', { session_id: 's1', request_id: late });
    const next = chat('迟答 1');
    expect((await end(late)).body.code).toBe('cancelled');
    // Interrupts the first request again while the second one may be running. The id does not
    // belong to that turn, so it has to finish normally.
    await desktop.request('chat.interrupt', { session_id: 's1', request_id: late });
    expect((await end(next)).status).toBe('succeeded');
  });

  it('sends one malformed frame and continues', async () => {
    expect((await end(chat('坏帧'))).status).toBe('succeeded');
    // Counts exactly one decoding error; the successful final frame shows that reading recovered
    // after it.
    expect(desktop.badFrames).toBe(1);
  });

  it('ignores a trigger word embedded in other text', async () => {
    // The same word makes the agent crash when it is the whole message, so this sentence must
    // complete like any other.
    expect((await end(chat('程序崩溃了，看看日志'))).status).toBe('succeeded');
  });
});
