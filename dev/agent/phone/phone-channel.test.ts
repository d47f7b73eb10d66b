/*
 * Runs the installed agent and gateway as real processes and plays the phone's relay and the model
 * for them. The setup starts both servers, writes the configuration that points to them, and waits
 * until a process connects. The tests share these processes and the one relay connection, so they
 * run in order, and the last one closes that connection. Prompts go out through `send`, and
 * `relay.until` waits for a message with the given text.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { createHmac, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { type AddressInfo, type Socket, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { AGENT_CONFIG_FILE, AGENT_ENV_FILE, AGENT_SESSIONS_DIR } from '#shared/agent/agent-files';
import { programCommand } from '#shared/agent/program-command';
import { encodeFrame } from '#shared/lib/frame-codec';
import { CARD_ANSWER_HEADER } from '#shared/mirror/protocol';
import { RecordingSocket } from '../../cloud/testing/desktop-socket.ts';
import { readFrames } from '../frames.ts';
import { type ScriptedModel, installTestAgent, startScriptedModel } from '../testing/programs.ts';

const children: ChildProcess[] = [];
let dir: string;
let model: ScriptedModel;
let server: WebSocketServer;
let relay: RecordingSocket;
let relayPipe: string;
/**
 * The HTTP request that opened the WebSocket, kept for its signed headers.
 */
let opening: IncomingMessage;

beforeAll(async () => {
  dir = await mkdtemp(join(tmpdir(), 'phone-channel-'));
  model = await startScriptedModel();
  server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  // The port is chosen by the system and known only once the server listens.
  await once(server, 'listening');
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  await mkdir(dirname(join(dir, AGENT_CONFIG_FILE)), { recursive: true });
  // Written before the processes start, so that they find the addresses at once.
  await writeFile(join(dir, AGENT_CONFIG_FILE), `channels:\n  pelvo:\n    enabled: true\n    ws_url1: "${url}"\n`);
  await writeFile(join(dir, AGENT_ENV_FILE), `API_BASE=${model.apiBase}\n`);

  const program = await installTestAgent(join(dir, 'program'));
  // Windows keeps named pipes in a namespace of their own, where a random name avoids clashes.
  // Elsewhere the pipe is a socket file in the test's folder.
  const pipe = (name: string) => (process.platform === 'win32' ? `\\\\.\\pipe\\${randomUUID()}` : join(dir, name));
  relayPipe = pipe('relay');
  // Nothing listens on the relay pipe yet, which is what makes the first connection fall back to
  // the WebSocket.
  const pipes = { agentE2a: pipe('e2a'), relay: relayPipe };
  for (const role of ['--desktop-run-agent', '--desktop-run-gateway']) {
    const child = spawn(...programCommand(program, [role]), { cwd: dir });
    // stdin stays open afterwards, because the processes exit when it ends.
    child.stdin.write(encodeFrame({ e2aToken: 'token', pipes, localAuth: { agentId: 'agent', ak: 'ak', sk: 'sk' } }));
    children.push(child);
  }
  const [socket, request] = (await once(server, 'connection')) as [WebSocket, IncomingMessage];
  relay = new RecordingSocket(socket);
  opening = request;
});

afterAll(async () => {
  // `kill` returns false for a process that is already gone, so its exit isn't awaited in vain.
  // Waiting for the others frees the folder for removal.
  await Promise.all(children.map((child) => child.kill() && once(child, 'exit')));
  server.close();
  await model.close();
  await rm(dir, { recursive: true, force: true });
});

function send(id: string, part: object, method = 'message/stream'): void {
  relay.send({ id, method, params: { id, sessionId: '1700000000000', message: { parts: [part] } } });
}

test('falls back to the WebSocket and signs its opening request', () => {
  // The signature covers just the timestamp header, with the secret key `sk`.
  const sign = createHmac('sha256', 'sk').update(String(opening.headers['x-ts'])).digest('base64');
  expect(opening.headers).toMatchObject({ 'x-agent-id': 'agent', 'x-ak': 'ak', 'x-sign': sign });
});

test('runs a repeated prompt once, in a session of its own, and goes on after an approval', async () => {
  // The first round asks for a command and the second answers after seeing its output.
  model.rounds.push({ tools: [{ name: 'run_command', args: { command: 'echo approved' } }] }, { text: '做完了' });
  send('task-1', { kind: 'text', text: '运行' });
  send('task-1', { kind: 'text', text: '运行' });
  // The question's ID is created during the turn, so it has to be read from the card before the
  // answer can name it.
  const question_id = /"question_id":"([^"]+)"/.exec(String((await relay.until('question_id')).msgDetail))![1];
  const payload = { answers: [{ question_id, selected_options: ['本次允许'] }] };
  // The approval has an ID of its own, yet the reply below still belongs to "task-1".
  send('task-1_hitl_1', { kind: 'data', data: { events: [{ header: CARD_ANSWER_HEADER, payload }] } });

  expect(await relay.until('做完了')).toMatchObject({ sessionId: '1700000000000', taskId: 'task-1' });
  // The quotes are escaped because the status is JSON text inside another JSON message. Waiting
  // for the end of the turn makes the count below final.
  await relay.until(String.raw`\"final\":true`);
  // One request for each round. Running the repeated prompt as well would have added to them.
  expect(model.requests).toHaveLength(2);
  expect(model.requests[1]!.messages.at(-1)!.content).toContain('approved');
  // A single entry shows that both prompts shared one session, named differently from the phone's
  // session ID.
  expect(await readdir(join(dir, AGENT_SESSIONS_DIR))).toEqual([expect.stringMatching(/^pelvo_/)]);
});

test('stops a turn and takes the next prompt', async () => {
  model.rounds.push({ text: '等等', hangs: true }, { text: '再来' });
  send('task-2', { kind: 'text', text: '慢慢说' });
  // Makes sure that the turn is under way before it is canceled.
  await relay.until('等等');
  send('task-2', {}, 'tasks/cancel');
  // Sent without waiting for the cancellation to be confirmed.
  send('task-3', { kind: 'text', text: '继续' });
  expect(await relay.until('canceled')).toMatchObject({ taskId: 'task-2' });
  expect(await relay.until('再来')).toMatchObject({ taskId: 'task-3' });
});

test('reconnects through the pipe once it exists, with the credential in the first frame', async () => {
  // Listens on the path that the processes were given at their start, before the relay connection
  // closes and they look for a new one.
  const pipeServer = createServer().listen(relayPipe);
  relay.socket.close();
  const [socket] = (await once(pipeServer, 'connection')) as [Socket];
  // Later frames call `resolve` again without effect, so this is the first one.
  const first = await new Promise((resolve) => readFrames(socket, resolve));
  pipeServer.close();
  socket.destroy();
  expect(first).toMatchObject({ type: 'auth', agentId: 'agent', ak: 'ak', ts: expect.stringMatching(/^\d+$/) });
});
