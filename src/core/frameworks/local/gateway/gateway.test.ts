/*
 * Exercises the cron job RPC client end to end, mostly against a gateway that runs as a child
 * process, otherwise against small in-process servers that play one awkward behaviour. The setup
 * fills a temporary directory with a workspace, the test agent and the bundled worker, then starts
 * the gateway. The tests share that process, its port and its job table, so each has to leave the
 * table as the next one expects it. Tests that restart the gateway replace the shared process for
 * those after them. The `disconnects` counter is shared too, and is reset before each test.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { WebSocketServer } from 'ws';
import type { GatewayWebEndpoint } from '#core/runtime';
import { programCommand } from '#shared/agent/program-command';
import { FrameDecoder, encodeFrame } from '#shared/lib/frame-codec';
import { createPlatform } from '#shell';
import { JobTable } from '../../../../../dev/agent/job-table.ts';
import { installTestAgent } from '../../../../../dev/agent/testing/programs.ts';
import { connectGatewayCronJobRpc, parseGatewayCronPush } from './cron-rpc.ts';

const TOKEN = 'e2a_test';

let root: string;
let program: string;
let pipe: string;
/** The gateway gets another port at each start. */
let port = 20_000 + (process.pid % 20_000);
let gateway: ChildProcess;
let disconnects: number;

/**
 * Counts the disconnects that the client reports, so tests can tell a quiet reconnect from an
 * unbroken connection.
 */
const events = { onEvent: () => undefined, onDisconnect: () => void (disconnects += 1) };
const never = new AbortController().signal;
/**
 * These are functions because `pipe` has no value until `beforeAll` has run. The inner `url` is
 * one too, so that it reads `port` at each connection attempt and follows a restart.
 */
const endpoints: Record<GatewayWebEndpoint['kind'], () => GatewayWebEndpoint> = {
  pipe: () => ({ kind: 'pipe', path: pipe, token: TOKEN }),
  ws: () => ({ kind: 'ws', url: () => `ws://127.0.0.1:${port}`, token: TOKEN }),
};
const connect = (kind: GatewayWebEndpoint['kind']) =>
  connectGatewayCronJobRpc([endpoints[kind]()], events, never, join(root, 'cron-runs.mjs'));

/**
 * Returns before the gateway listens; the client's retries bridge that time. The port moves on by
 * one (process 45678 gives 25678, so the first start uses 25679), while the pipe path stays the
 * same.
 */
function startGateway(): void {
  port += 1;
  const env = { ...process.env, WEB_PORT: String(port) };
  gateway = spawn(...programCommand(program, ['--desktop-run-gateway', '--desktop-secrets-stdin']), {
    cwd: join(root, 'workspace'),
    env,
  });
  // The first frame on stdin hands over the token and the pipe path, matching the
  // `--desktop-secrets-stdin` argument.
  gateway.stdin!.write(encodeFrame({ e2aToken: TOKEN, pipes: { cron: pipe } }));
}

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'gateway-'));
  pipe = createPlatform({ dataDir: root }).pipePath('cron');
  await mkdir(join(root, 'workspace'));
  program = await installTestAgent(root);
  // A worker thread is started from a file, so the TypeScript worker and its imports are bundled
  // into one module that Node can load.
  await build({
    entryPoints: [join(import.meta.dirname, '../../../../workers/cron-runs/main.ts')],
    outfile: join(root, 'cron-runs.mjs'),
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
  startGateway();
});
afterAll(async () => {
  gateway.kill('SIGKILL');
  await rm(root, { recursive: true, force: true });
});
beforeEach(() => {
  disconnects = 0;
});

test.each(['pipe', 'ws'] as const)('creates, updates and deletes gateway jobs over %s', async (kind) => {
  const rpc = await connect(kind);
  const job = await rpc.create({ name: '周报', cron_expr: '0 9 * * 1', enabled: true });
  // The update sends only a name, and the schedule must survive it.
  expect(await rpc.update(job.id, { name: '月报' })).toMatchObject({
    id: job.id,
    name: '月报',
    cron_expr: '0 9 * * 1',
  });
  // Expects exactly one job, so the pipe case must have deleted its own before the WebSocket case
  // runs on the same gateway.
  expect(await rpc.list()).toEqual([expect.objectContaining({ id: job.id })]);
  await rpc.delete(job.id);
  expect(await rpc.get(job.id)).toBeUndefined();
  await expect(rpc.delete(job.id)).rejects.toMatchObject({ code: 'FRAMEWORK_JOB_NOT_FOUND' });
  rpc.close();
  await expect.poll(() => disconnects).toBe(1);
});

test('says in words that a disk is full', async () => {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  onTestFinished(() => server.close());
  await once(server, 'listening');
  server.on('connection', (socket) => {
    const send = (frame: object) => socket.send(JSON.stringify(frame));
    socket.on('message', (request) => {
      // The client matches replies to requests by id, so the error has to echo it.
      const { id } = JSON.parse(String(request)) as { id: string };
      send({ type: 'res', id, ok: false, error: 'ENOSPC: no space left on device, write' });
    });
    // The client sends no request until it has this acknowledgement, and its handshake would time
    // out without it.
    send({ type: 'event', event: 'connection.ack' });
  });
  const url = () => `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const rpc = await connectGatewayCronJobRpc([{ kind: 'ws', url, token: TOKEN }], events, never, '');
  await expect(rpc.update('j1', { enabled: false })).rejects.toThrow('磁盘空间不足，请清理后重试');
  rpc.close();
});

test.each([
  ['pipe', 10],
  ['pipe', 5000],
  ['ws', 5000],
] as const)('lists the newest runs of a task over %s if the gateway has %i', async (kind, count) => {
  const table = new JobTable(join(root, 'workspace'));
  // Odd indexes belong to task 1, so its newest two runs are `count - 1` and `count - 3`: r9 and
  // r7 of 10. Each summary takes 1,200 bytes in UTF-8, so 5,000 runs come to about 6 MB, above the
  // 2 MiB at which the client stops parsing replies on the event loop, while 10 runs stay far
  // below it.
  table.runs = Array.from({ length: count }, (_, index) => {
    const texts = { summary: '写好了。'.repeat(100), taskName: '周报' };
    return { id: `r${index}`, taskId: index % 2, startedAt: index, status: 'success', ...texts };
  });
  table.save();
  gateway.kill('SIGKILL');
  // The new process listens on the same pipe path, so the old one must be gone first.
  await once(gateway, 'exit');
  startGateway();
  const rpc = await connect(kind);
  const listed = await rpc.listRuns({ taskId: '1', limit: 2 });
  // The table holds numeric task ids, but the client has to return them as strings.
  expect(listed).toMatchObject([
    { id: `r${count - 1}`, taskId: '1', taskName: '周报' },
    { id: `r${count - 3}`, taskId: '1', startedAt: count - 3 },
  ]);
  expect(listed).toHaveLength(2);
  rpc.close();
});

/** Replies to every request with one run, in a message of that many bytes. The first `lost` ones end a pipe instead. */
async function serveLists(kind: GatewayWebEndpoint['kind'], bytes: number, lost = 0): Promise<GatewayWebEndpoint> {
  const greeting = { type: 'event', event: 'connection.ack' };
  const replyTo = (id: unknown) => {
    // JSON allows trailing whitespace, so the padding brings the message to the exact size without
    // changing its meaning.
    const message = Buffer.alloc(bytes, ' ');
    message.write(JSON.stringify({ type: 'res', id, payload: { runs: [{ id: 'r1', startedAt: 1 }] } }));
    return message;
  };
  if (kind === 'ws') {
    const server = new WebSocketServer({ port: 0, host: '127.0.0.1' });
    onTestFinished(() => server.close());
    await once(server, 'listening');
    server.on('connection', (socket) => {
      // The reply is a Buffer, which `ws` would send as a binary message; `binary: false` makes it
      // a text message.
      socket.on('message', (request) => socket.send(replyTo(JSON.parse(String(request)).id), { binary: false }));
      socket.send(JSON.stringify(greeting));
    });
    return { kind, url: () => `ws://127.0.0.1:${(server.address() as AddressInfo).port}`, token: TOKEN };
  }
  const path = createPlatform({ dataDir: root }).pipePath('long-lists');
  const server = createServer((socket) => {
    const decoder = new FrameDecoder();
    socket.write(encodeFrame(greeting));
    socket.on('data', (chunk) => {
      for (const { type, id } of decoder.feed(chunk) as { type: string; id?: string }[]) {
        // Skips the authentication frame, which the client sends before its requests.
        if (type !== 'req') continue;
        // The count outlives the connection, so with `lost` = 1 the first request ends its pipe
        // and the repeated one, on a new pipe, is answered.
        if (lost > 0) {
          lost -= 1;
          socket.destroy();
          continue;
        }
        // The reply is already serialised, so its length prefix, four bytes in little-endian
        // order, is written by hand.
        const header = Buffer.alloc(4);
        header.writeUInt32LE(bytes);
        socket.write(header);
        socket.write(replyTo(id));
      }
    });
  });
  onTestFinished(() => void server.close());
  server.listen(path);
  await once(server, 'listening');
  return { kind, path, token: TOKEN };
}

// Just above the usual limits of both.
test.each([
  ['pipe', 65],
  ['ws', 101],
] as const)('over %s, a list of %i MB does not end the connection', async (kind, size) => {
  const endpoint = await serveLists(kind, size * 1024 * 1024);
  const rpc = await connectGatewayCronJobRpc([endpoint], events, never, join(root, 'cron-runs.mjs'));
  expect(await rpc.listRuns()).toMatchObject([{ id: 'r1' }]);
  // Shows that the list came over the first connection and not after a reconnect.
  expect(disconnects).toBe(0);
  rpc.close();
});

test('repeats a request if the connection ends before the reply', async () => {
  const endpoint = await serveLists('pipe', 1024, 1);
  const rpc = await connectGatewayCronJobRpc([endpoint], events, never, join(root, 'cron-runs.mjs'));
  expect(await rpc.listRuns()).toMatchObject([{ id: 'r1' }]);
  // The request succeeds, yet the loss in between is still reported once.
  expect(disconnects).toBe(1);
  rpc.close();
});

test('finds a restarted gateway on its new port', async () => {
  const rpc = await connect('ws');
  gateway.kill('SIGKILL');
  await once(gateway, 'exit');
  startGateway();
  // Requests may fail while the gateway is away. `catch(String)` turns such an error into a text
  // that doesn't equal the empty list, so the poll goes on. The waits between attempts grow to 8
  // seconds, hence the long timeout.
  await expect.poll(() => rpc.list().catch(String), { timeout: 25_000 }).toEqual([]);
  rpc.close();
});

test('aborting a connection attempt rejects immediately', async () => {
  const abort = new AbortController();
  // Nothing listens on this path, so the client would go on retrying until its timeout if the
  // abort didn't end the attempt.
  const nowhere = { kind: 'pipe', path: join(root, 'none'), token: TOKEN } as const;
  const connecting = connectGatewayCronJobRpc([nowhere], events, abort.signal, '');
  abort.abort(new Error('gone'));
  await expect(connecting).rejects.toThrow('gone');
});

// The rows fix these rules: ids become strings, the run id falls back to the job id, content is
// trimmed, and `exec_session_id` wins over `session_id`. Zero points count but negative ones
// don't. A `cron` that is an array or lacks a job id gives no push, nor does a `chat.delta` event.
test.each([
  ['chat.final', { cron: { job_id: 7 }, content: ' 好 ' }, { jobId: '7', runId: '7', content: '好' }],
  ['chat.final', { cron: { job_id: 'j', exec_session_id: 'e' }, session_id: 's' }, { sessionId: 'e' }],
  ['chat.file', { cron: { job_id: 'j', run_id: 'r', consumed_points: 0 } }, { runId: 'r', consumedPoints: 0 }],
  ['chat.final', { cron: { job_id: 'j', consumed_points: -1 } }, { consumedPoints: undefined }],
  ['chat.final', { cron: [{ job_id: 'j' }] }, undefined],
  ['chat.final', { cron: { run_id: 'r' } }, undefined],
  ['chat.delta', { cron: { job_id: 'j' } }, undefined],
])('parses %s with %o', (event, payload, expected) => {
  const push = parseGatewayCronPush({ event, payload });
  if (expected) expect(push).toMatchObject(expected);
  else expect(push).toBeUndefined();
});
