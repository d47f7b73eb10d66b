/*
 * Runs the cloud chat client against a scripted cloud whose handshake and replies each test
 * controls. The tests follow the single socket through its life: attempts that fail or are
 * cancelled, the moment it closes or is replaced, and the ways in which a memory query can end.
 * `cloud.headers` shows how many handshakes arrived, which tells a reused connection from a new
 * one, and `logged` is searched for content that must stay out of the log.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { isConnectError, isUnsent } from '#core/base';
import { artifact, startScriptedCloud, wrapped } from '../testing/scripted-cloud.ts';
import { buildCloudChatFrame } from './frames.ts';

/**
 * The payload travels as a command within a final artifact, inside two wrappers.
 */
const memoryAnswer = (id: string, payload: object) => {
  const commands = [{ header: { namespace: 'AgentEvent', name: 'MemoryQuery' }, payload }];
  return wrapped(wrapped(artifact(id, [{ kind: 'data', data: { commands } }], { final: true })));
};

// A 401 or 403 speaks against the credential itself, whereas a 500 says nothing about it, so it is
// kept.
test.each([
  [401, 1],
  [403, 1],
  [500, 0],
])('a handshake refused with %i drops the credential %i times, and the next one works', async (status, times) => {
  const onHandshakeRejected = vi.fn<() => void>();
  const { cloud, client } = await startScriptedCloud({ onHandshakeRejected });
  cloud.handshake = status;
  await expect(client.ensureConnected()).rejects.toThrow(String(status));
  expect(onHandshakeRejected).toHaveBeenCalledTimes(times);

  cloud.handshake = 'accept';
  // The second call joins the attempt of the first, so one handshake arrives, with the first trace
  // id. `slice(1)` skips the refused one.
  await Promise.all([client.ensureConnected('trace-1'), client.ensureConnected('trace-2')]);
  expect(cloud.headers.slice(1)).toMatchObject([
    { businesscredential: 'secret-credential', 'x-uid': 'user-1', 'x-quov-trace-id': 'trace-1' },
  ]);
});

test('a silent handshake ends as a connection error, which allows a retry over the system proxy', async () => {
  const { cloud, client } = await startScriptedCloud({ handshakeTimeoutMs: 50 });
  cloud.handshake = 'silent';
  await expect(client.ensureConnected()).rejects.toSatisfy(isConnectError);
});

test('a failure to reach the cloud counts as unsent, so that it is retried after a sleep', async () => {
  const { client } = await startScriptedCloud();
  // Port 1 normally has no listener, so the attempt fails before anything is sent.
  client.start({ url: 'ws://127.0.0.1:1', uid: 'user-1' });
  await expect(client.ensureConnected()).rejects.toSatisfy(isUnsent);
});

test('a change of user cancels an attempt that still waits for its credential', async () => {
  let release = (_credential: string) => {};
  const credentialProvider = vi.fn<() => Promise<string>>(async () => 'second');
  // The first request for a credential hangs until `release` is called; later ones get `second` at
  // once.
  credentialProvider.mockReturnValueOnce(new Promise((resolve) => (release = resolve)));
  const { cloud, client, url } = await startScriptedCloud({ credentialProvider });
  const first = client.ensureConnected();
  // Another uid makes `start` stop the client, which rejects the pending attempt without waiting
  // for its credential.
  client.start({ url, uid: 'user-2' });
  await expect(first).rejects.toThrow('云端对话连接已取消');
  // A credential that arrives this late must not open a socket: the cloud sees just one handshake,
  // for the second user.
  release('first');
  await client.ensureConnected();
  expect(cloud.headers).toMatchObject([{ businesscredential: 'second', 'x-uid': 'user-2' }]);
});

test('the credential is not sent unencrypted to another computer', async () => {
  const { client } = await startScriptedCloud();
  client.start({ url: 'ws://cloud.test/chat', uid: 'user-1' });
  await expect(client.ensureConnected()).rejects.toThrow('未加密');
});

test('the socket closes with its last task, and the log has no secrets', async () => {
  const { cloud, client, logged } = await startScriptedCloud();
  const replies: unknown[] = [];
  client.on('cloudMessage', (frame) => replies.push(frame.id));
  await client.ensureConnected();
  // One task has its secret in an address and the other in the file's bytes, so the log is checked
  // for both.
  for (const [id, file] of [
    ['a', { name: 'a', uri: 'https://files.test/a?signature=secret' }],
    ['b', { name: 'b', bytes: 'secret-bytes' }],
  ] as const) {
    const parts = [{ kind: 'file' as const, file }];
    client.sendCloudRequest(buildCloudChatFrame(client.getMsgDetailContext(), { sessionId: id, id, parts }));
  }

  const link = { kind: 'file', file: { fileUrl: 'https://files.test/b?signature=secret' } };
  // The first two frames are no replies and reach no listener. The final frame has no id while two
  // tasks are in flight, so it can't be assigned and ends neither. The error with code `0` doesn't
  // end `b` either.
  cloud.send('[]', { other: 1 }, { isFinal: true }, { id: 'b', error: { code: '0' } }, wrapped(artifact('b', [link])));
  cloud.send({ id: 'a', error: {} });
  await expect.poll(() => replies).toEqual([undefined, 'b', undefined, 'a']);
  expect(client.isReady()).toBe(true);
  // With `a` ended, only `b` is in flight, so a final frame without an id is now given to `b`, and
  // the socket closes.
  cloud.send({ isFinal: true });
  await expect.poll(() => client.isReady()).toBe(false);
  expect(replies.at(-1)).toBe('b');
  expect(logged.join('\n')).not.toContain('secret');
});

test('a socket that a stopped task has left open is replaced before it is used much later', async () => {
  const { cloud, client } = await startScriptedCloud();
  await client.ensureConnected();
  client.sendCloudRequest(buildCloudChatFrame(client.getMsgDetailContext(), { sessionId: 's', id: 'a' }));
  // Ten minutes ahead, well past the 60 seconds after which an idle socket is replaced.
  const later = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 600_000);
  onTestFinished(() => later.mockRestore());
  await client.ensureConnected();
  expect(cloud.headers, 'a task needs the first one').toHaveLength(1);

  // Dropping the task leaves the socket open but unneeded, so the next `ensureConnected` may
  // replace it.
  client.discardInFlight('a');
  client.sendCloudCancel('s', 'a');
  // `Date.now()` already returns the mocked time, so this moves a further ten minutes ahead. That
  // is needed because the previous call renewed the time of last use.
  later.mockReturnValue(Date.now() + 600_000);
  await client.ensureConnected();
  expect(cloud.headers).toHaveLength(2);
  expect(client.isReady()).toBe(true);
});

test('a question waits while it is unclear whether the connection still works, and gets a new one if it is lost', async () => {
  const { cloud, client } = await startScriptedCloud();
  await client.ensureConnected();
  client.sendCloudRequest(buildCloudChatFrame(client.getMsgDetailContext(), { sessionId: 's', id: 'a' }));
  cloud.freeze();
  let isConnected = false;
  const second = client.ensureConnected().then(() => (isConnected = true));
  // Twelve checks each send a ping and raise the count to 12. The thirteenth finds the limit
  // reached and terminates the socket, which lets the waiting call connect anew.
  for (let count = 0; count < 12; count++) client.checkConnection();
  expect(isConnected).toBe(false);
  client.checkConnection();
  await second;
  expect(cloud.headers).toHaveLength(2);
  expect(client.isReady()).toBe(true);
});

test('a memory answer goes to its query only, and its content stays out of the log', async () => {
  const { cloud, client, logged } = await startScriptedCloud();
  const listener = vi.fn<() => void>();
  client.on('cloudMessage', listener);
  const result = client.sendMemoryQuery('MemoryFileWrite', { content: '私密' }, { requestId: 'm' });
  await expect.poll(() => cloud.frames).toMatchObject([{ id: 'm', sessionId: 'ts_MemorySync' }]);
  // An id can belong to one pending query only. The refused call also runs the idle check, which
  // must leave the socket open for the first query.
  await expect(client.sendMemoryQuery('MemoryFileRead', {}, { requestId: 'm' })).rejects.toThrow('already pending');
  cloud.send(memoryAnswer('m', { action: 'MemoryFileWrite', ans: { ok: true, content: '私密' } }));
  expect(await result).toMatchObject({ requestId: 'm', ans: { ok: true } });
  expect(listener).not.toHaveBeenCalled();
  expect(client.isReady()).toBe(false);
  expect(logged.join('\n')).not.toContain('私密');
});

type Setup = Awaited<ReturnType<typeof startScriptedCloud>>;
/**
 * The case's payload is spread last, so it replaces just the field that it needs to spoil.
 */
const answers = (payload: object) => (setup: Setup) =>
  setup.cloud.send(memoryAnswer('m', { action: 'MemoryFileRead', ans: { ok: true }, ...payload }));

test.each<[string, (setup: Setup) => void]>([
  ['requestId mismatch', answers({ requestId: 'other' })],
  ['action mismatch: MemoryFileRead != MemoryFileWrite', answers({ action: 'MemoryFileWrite' })],
  ['ans structure invalid', answers({ ans: { ok: 'yes' } })],
  ['disconnected: agent/message closed (1006)', ({ cloud }) => cloud.cut()],
  ['cancelled: logout', ({ client }) => client.cancelMemoryQueries('logout')],
])('a memory query fails with "%s" and leaves no socket', async (message, act) => {
  const setup = await startScriptedCloud();
  const result = setup.client.sendMemoryQuery('MemoryFileRead', {}, { requestId: 'm' });
  // Each failure has to hit a query that was already sent, not one that still waits for its
  // connection.
  await expect.poll(() => setup.cloud.frames).toHaveLength(1);
  act(setup);
  await expect(result).rejects.toThrow(message);
  expect(setup.client.isReady()).toBe(false);
});

test('a memory query that gives up on a silent handshake does not hold up the next connection', async () => {
  const { cloud, client } = await startScriptedCloud();
  cloud.handshake = 'silent';
  // Giving up removes the last waiter, so the hanging attempt is dropped. Otherwise
  // `ensureConnected` would join it instead of starting a new one.
  await expect(client.sendMemoryQuery('MemoryFileRead', {}, { timeoutMs: 50 })).rejects.toThrow('connect timeout');
  cloud.handshake = 'accept';
  await client.ensureConnected();
  expect(client.isReady()).toBe(true);
});
