/*
 * Tests `OstrumRuntime` as a client of the memory sidecar, over a real pipe. One test starts the
 * installed sidecar program and follows it from start to shutdown. Others put a small server on
 * the same pipe path, to give replies and delays that the program can't be made to give on demand.
 * `afterEach` ends whichever of the two is running, so that the next test finds the pipe free.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { type Server, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { MEMORY_CORE } from '#shared/agent/agent-files';
import { programCommand } from '#shared/agent/program-command';
import { encodeFrame } from '#shared/lib/frame-codec';
import { createPlatform } from '#shell';
import { installTestAgent } from '../../../../dev/agent/testing/programs.ts';
import { OstrumRuntime, memoryContentHash } from './ostrum-runtime.ts';

const platform = createPlatform();
let root: string;
let pipePath: string;
let lines: string[];
let memory: OstrumRuntime;
let sidecar: ChildProcess | undefined;
let server: Server | undefined;

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'memory-'));
  // The installation is shared by all tests. The last one deletes a file from it, so a test that
  // needs the sidecar must come before that one.
  await installTestAgent(root);
});
afterAll(() => rm(root, { recursive: true, force: true }));

beforeEach(async () => {
  // The random folder name is part of the pipe name, which keeps parallel runs apart.
  pipePath = platform.pipePath(`memory-test:${root}`);
  lines = [];
  const logLine = (line: string) => void lines.push(line);
  memory = create('osq_1', logLine);
  await memory.ensureConfig();
});

afterEach(async () => {
  // Ends a sidecar that a failed test has left running.
  if (sidecar?.pid) await platform.killTree(sidecar.pid);
  server?.close();
  sidecar = server = undefined;
});

/**
 * The token is a parameter so that a test can build a second client, with a token that the sidecar
 * doesn't know.
 */
function create(serviceToken: string, logLine = (_line: string) => {}): OstrumRuntime {
  return new OstrumRuntime({
    resourcesDir: join(root, 'resources'),
    dataDir: join(root, 'user'),
    pipePath,
    serviceToken,
    userId: 'u1',
    modelProxyBase: 'http://127.0.0.1:1',
    platform,
    log: { info: logLine, warn: logLine },
  });
}

/** Starts the sidecar the way the agent does. */
async function startSidecar(): Promise<void> {
  const env = await memory.environment();
  sidecar = spawn(...programCommand(env.OSTM_SERVICE_EXE!), { env, stdio: ['pipe', 'ignore', 'inherit'] });
  // The token travels through stdin and must equal the one given to `memory`, or the health check
  // below would not succeed.
  sidecar.stdin!.write(encodeFrame({ token: 'osq_1' }));
  // The process exists before its pipe does, so the check is repeated until it succeeds.
  await vi.waitFor(async () => expect(await memory.healthCheck()).toBe(true));
}

/** A fake sidecar that sends each reply in two chunks. */
async function startFakeSidecar(reply: (operation: string) => object | undefined): Promise<string[]> {
  const operations: string[] = [];
  server = createServer((socket) =>
    socket
      .on('error', () => undefined)
      .on('data', (data) => {
        // The JSON begins after the four bytes at the front of the frame. A request is expected to
        // arrive in one piece.
        const { operation } = JSON.parse(data.subarray(4).toString()) as { operation: string };
        operations.push(operation);
        const given = reply(operation);
        if (!given) return void socket.end();
        const frame = encodeFrame(given);
        // The cut falls inside the JSON, five bytes after its start, so the client has to collect
        // chunks until the frame is complete.
        socket.write(frame.subarray(0, 9));
        // A second frame follows in the same chunk. The client must stop at the end of the first
        // one, or it would see status 99.
        setTimeout(() => socket.write(Buffer.concat([frame.subarray(9), encodeFrame({ status: 99 })])), 5);
      }),
  );
  // On Linux the pipe is a socket file, and one that was left behind would make `listen` fail.
  if (platform.kind === 'linux') await rm(pipePath, { force: true });
  await new Promise<void>((resolve) => server!.listen(pipePath, resolve));
  return operations;
}

test('reads the memory summary of the user and shuts the sidecar down cleanly', async () => {
  const request = { userId: 'u1', traceId: 't1' };
  expect(await memory.healthCheck()).toBe(false);
  // With no sidecar there is nothing to stop, which counts as success.
  expect(await memory.shutdown()).toBe(true);
  await startSidecar();
  expect(await memory.globalMemoryLoad(request)).toMatchObject({
    summaryMarkdown: '',
    sourceHash: memoryContentHash(''),
  });
  // Written after the first load, so the next load shows that a changed summary is picked up.
  await writeFile(join(root, 'user/ostrum/summary.md'), '喜欢简短的回答');
  expect(await memory.globalMemoryLoad(request)).toMatchObject({ userId: 'u1', summaryMarkdown: '喜欢简短的回答' });
  await expect(memory.globalMemoryLoad({ userId: 'u2', traceId: 't1' })).rejects.toThrow('与当前用户作用域不匹配');
  // With the wrong token the sidecar closes the connection without a reply.
  await expect(create('osq_2').globalMemoryLoad(request)).rejects.toThrow('pipe ended before response');

  expect(await memory.shutdown()).toBe(true);
  // `shutdown` must not report success while the process is still alive.
  expect(platform.isAlive(sidecar!.pid!)).toBe(false);
});

/**
 * The valid part of a reply. Each case below adds rows and breaks one rule, such as `rowCount: 0`
 * with one row.
 */
const summary = { table: 'memory_global_summary', uid: 'u1', fieldCount: 2, fields: ['update_time', 'summary'] };
const row = { summary: 'x', update_time: 1 };

test.each([
  ['two rows', { ...summary, rows: [row, row], rowCount: 2 }, '结构不匹配'],
  ['a wrong count', { ...summary, rows: [row], rowCount: 0 }, '结构不匹配'],
  ['a third field', { ...summary, rows: [row], rowCount: 1, fields: [...summary.fields, 'x'] }, '结构不匹配'],
  ['another user', { ...summary, uid: 'u2', rows: [row], rowCount: 1 }, '结构不匹配'],
  ['no text', { ...summary, rows: [{ summary: 1 }], rowCount: 1 }, '缺少有效 summary'],
  ['nothing', undefined, 'status=-2'],
])('rejects a summary with %s', async (_name, result, message) => {
  await startFakeSidecar(() => (result ? { status: 0, result } : { status: -2 }));
  await expect(memory.globalMemoryLoad({ userId: 'u1', traceId: 't' })).rejects.toThrow(message);
});

test('reports a sidecar that refuses to stop or does not respond', async () => {
  // The test's own process id passes for a sidecar that is alive.
  const operations = await startFakeSidecar((operation) =>
    operation === 'health' ? { status: 0, result: { state: 'RUNNING', pid: process.pid } } : { status: 1 },
  );
  expect(await memory.shutdown()).toBe(false);
  expect(lines.at(-1)).toBe('ostrum: Sidecar 拒绝正常关闭请求');
  // After the refusal, neither request is repeated.
  expect(operations).toEqual(['health', 'shutdown']);
  // Frees the pipe path for the next fake sidecar.
  server!.close();

  // It claims to be stopping for as long as it is asked, so only the limit of 60 ms ends the wait.
  await startFakeSidecar(() => ({ status: 0, result: { state: 'STOPPING', pid: process.pid } }));
  expect(await memory.shutdown(60)).toBe(false);
  expect(lines.at(-1)).toContain('正常关闭超时');
  server!.close();

  // Accepts connections but doesn't answer, which leaves the timeout or the signal to end the
  // request.
  server = createServer(() => undefined).listen(pipePath);
  const request = { userId: 'u1', traceId: 't' };
  await expect(memory.globalMemoryLoad(request, 50)).rejects.toThrow('timeout (50ms)');
  const cancel = new AbortController();
  setTimeout(() => cancel.abort(), 20);
  await expect(memory.globalMemoryLoad({ ...request, signal: cancel.signal })).rejects.toThrow('cancelled');
});

test('memory is unavailable when a sidecar file is missing', async () => {
  await rm(join(root, 'resources', MEMORY_CORE));
  // A single missing file empties the whole environment, so the agent gets no path to a sidecar
  // that could not run.
  expect([await memory.probe(), await memory.environment()]).toEqual([false, {}]);
  await expect(memory.globalMemoryLoad({ userId: 'u1', traceId: 't' })).rejects.toThrow('资源不可用');
});
