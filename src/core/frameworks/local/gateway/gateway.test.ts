import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { GatewayWebEndpoint } from '#core/runtime';
import { programCommand } from '#shared/agent/program-command';
import { encodeFrame } from '#shared/lib/frame-codec';
import { createPlatform } from '#shell';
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

const events = { onEvent: () => undefined, onDisconnect: () => void (disconnects += 1) };
const never = new AbortController().signal;
const endpoints: Record<GatewayWebEndpoint['kind'], () => GatewayWebEndpoint> = {
  pipe: () => ({ kind: 'pipe', path: pipe, token: TOKEN }),
  ws: () => ({ kind: 'ws', url: () => `ws://127.0.0.1:${port}`, token: TOKEN }),
};
const connect = (kind: GatewayWebEndpoint['kind']) => connectGatewayCronJobRpc([endpoints[kind]()], events, never);

function startGateway(): void {
  port += 1;
  const env = { ...process.env, WEB_PORT: String(port) };
  gateway = spawn(...programCommand(program, ['--desktop-run-gateway', '--desktop-secrets-stdin']), {
    cwd: join(root, 'workspace'),
    env,
  });
  gateway.stdin!.write(encodeFrame({ e2aToken: TOKEN, pipes: { cron: pipe } }));
}

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'gateway-'));
  pipe = createPlatform({ dataDir: root }).pipePath('cron');
  await mkdir(join(root, 'workspace'));
  program = await installTestAgent(root);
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
  expect(await rpc.update(job.id, { name: '月报' })).toMatchObject({
    id: job.id,
    name: '月报',
    cron_expr: '0 9 * * 1',
  });
  expect(await rpc.list()).toEqual([expect.objectContaining({ id: job.id })]);
  await rpc.delete(job.id);
  expect(await rpc.get(job.id)).toBeUndefined();
  await expect(rpc.delete(job.id)).rejects.toMatchObject({ code: 'FRAMEWORK_JOB_NOT_FOUND' });
  rpc.close();
  await expect.poll(() => disconnects).toBe(1);
});

test('reconnects to a restarted gateway and finds its jobs', async () => {
  const rpc = await connect('pipe');
  const { id } = await rpc.create({ name: '留下', cron_expr: '0 9 * * *' });
  gateway.kill('SIGKILL');
  // This request is in flight when the gateway dies.
  const listing = rpc.list();
  await once(gateway, 'exit');
  startGateway();
  expect(await listing).toEqual([expect.objectContaining({ id, name: '留下' })]);
  expect(disconnects).toBe(1);
  await rpc.delete(id);
  rpc.close();
});

test('finds a restarted gateway on its new port', async () => {
  const rpc = await connect('ws');
  gateway.kill('SIGKILL');
  await once(gateway, 'exit');
  startGateway();
  await expect.poll(() => rpc.list().catch(String), { timeout: 25_000 }).toEqual([]);
  rpc.close();
});

test('aborting a connection attempt rejects immediately', async () => {
  const abort = new AbortController();
  const nowhere = { kind: 'pipe', path: join(root, 'none'), token: TOKEN } as const;
  const connecting = connectGatewayCronJobRpc([nowhere], events, abort.signal);
  abort.abort(new Error('gone'));
  await expect(connecting).rejects.toThrow('gone');
});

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
