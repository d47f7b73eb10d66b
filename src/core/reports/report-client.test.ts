/*
 * Runs a ConversationReportClient against a real WebSocket server on the loopback address, so that
 * cuts, refusals and retries take the path they take on a network. Each test starts with a new
 * server and client, and may call connect again for a client with other options. Frames that
 * arrive are recorded and then passed to a replaceable responder, which plays the cloud. Tests
 * drive turns through the client's calls, wait for a frame or a log line, and read the recorded
 * frames back with the interaction readers.
 */
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { type WebSocket, WebSocketServer } from 'ws';
import { directRoutes, isConnectError, isUnsent } from '#core/base';
import type { PermissionProfile } from '#shared/chat/permission';
import { delay } from '#shared/lib/async';
import { type Fields, fieldsOf, itemsOf } from '#shared/lib/fields';
import { REPORT_EVENT } from '#shared/mirror/ids';
import { QUERY_CONVERSATIONS_EVENT } from '#shared/mirror/protocol';
import { extractDisplayStreamingSlice } from './interactions/directives.ts';
import { extractSyncTopicFileBlocks } from './interactions/files.ts';
import { readInteractionFields } from './interactions/rows.ts';
import { ConversationReportClient, type ConversationReportClientDeps } from './report-client.ts';
import { UnfinishedTurns } from './turns/unfinished-turns.ts';

const TURN = { conversationId: 'c1', runId: 'r1', query: '你好', sandboxType: 'local' } as const;

let server: WebSocketServer;
let client: ConversationReportClient;
/**
 * Conversation ids in the order in which the client reported them as broken off.
 */
let brokenOff: string[];
let received: Fields[];
/** All reports, also those that a test has removed from `received`. */
let history: Fields[];
/**
 * Info and warning lines together. Many tests wait for one of them, as it shows that the client
 * has noticed a cut or a failed sending.
 */
let lines: string[];
/**
 * A returned object is sent back under the frame's own event name, and undefined leaves the frame
 * unanswered. The socket is passed along so that a test can cut or pause it.
 */
let respond: (frame: Fields, socket: WebSocket) => object | undefined;
/**
 * While true, new connections are refused after a pause. Those already open are not affected.
 */
let isSilent: boolean;

const locker = {
  ensure: async () => 'secret',
  invalidate: async () => undefined,
  getUid: () => 'u1',
  getDeviceId: async () => 'pc',
};
/**
 * Polls every 5 ms, and fails the test if the condition does not come true before the timeout.
 */
const until = (condition: () => unknown) => vi.waitUntil(condition, { interval: 5 });
const conversationOf = (frame: Fields) => itemsOf(fieldsOf(frame.data).conversations)[0] ?? {};
/**
 * Needs a frame that carries an interaction. For another one, such as a query, reading the missing
 * row throws, so callers filter by event first.
 */
const rowOf = (frame: Fields) => readInteractionFields(itemsOf(conversationOf(frame).interactions)[0]!);
const reports = () => received.filter(({ event }) => event === REPORT_EVENT);
/**
 * Joins the row with its streaming slice, so that one object can be matched by id and status as
 * well as by text and isFinal.
 */
const snapshots = () =>
  reports()
    .map(rowOf)
    .map((row) => ({ ...row, ...extractDisplayStreamingSlice(row) }));
const finals = () => snapshots().filter(({ isFinal }) => isFinal);
const say = (text: string, runId = 'r1') => client.onDelta({ conversationId: 'c1', runId, text, replace: false });
/**
 * Opens a card under the fixed interrupt id 'i', which clearAskUser has to name to close it.
 */
function ask(): void {
  const questions = [{ question_id: 'q', question: '继续吗', multi_select: false, options: [] }];
  client.onAskUser({ conversationId: 'c1', runId: 'r1', interruptId: 'i', source: 'ask_user_interrupt', questions });
}
/**
 * Both sides must be done: the client has no conversation left to report, and the server has seen
 * the last socket go.
 */
const closed = () => until(() => client.activeReportConvIds().length === 0 && server.clients.size === 0);

/** Acknowledges final frames, and returns a topic's last reported turn as its history. */
function respondLikeCloud(frame: Fields): object | undefined {
  // A running snapshot gets no reply. Code '0' is the acknowledgement that lets the client finish
  // a turn.
  if (frame.event !== QUERY_CONVERSATIONS_EVENT)
    return extractDisplayStreamingSlice(rowOf(frame))?.isFinal ? { code: '0' } : undefined;
  const { conv_id } = fieldsOf(frame.data);
  // Searches the history, because tests empty `received` between two runs. The last match is the
  // state that the cloud would have kept.
  const items = history.map(conversationOf).findLast((conversation) => conversation.conv_id === conv_id)?.interactions;
  return { code: '0', data: { conv_id, items } };
}

/** Starts as the next run does, with the turns that an earlier one has recorded. */
async function enter(root: string): Promise<UnfinishedTurns> {
  const unfinished = new UnfinishedTurns(root, { warn: (line) => lines.push(line) });
  // The records are loaded before the client gets the store, so that it sees what the earlier run
  // left there.
  await unfinished.load();
  client.setUser('u1', unfinished);
  return unfinished;
}

async function createRoot(): Promise<string> {
  const root = await mkdtemp(join(tmpdir(), 'reports-'));
  // Ties the folder to the running test, so this helper has to be called from inside one.
  onTestFinished(() => rm(root, { recursive: true, force: true }));
  return root;
}

/**
 * Replaces the shared client. Options given here override the defaults, and the new client starts
 * without a store of unfinished turns until enter gives it one.
 */
function connect(deps: Partial<ConversationReportClientDeps> = {}): void {
  client = new ConversationReportClient({
    log: { info: (line) => lines.push(line), warn: (line) => lines.push(line) },
    locker,
    deviceInfo: async () => ({ deviceId: 'pc', deviceName: '书房' }),
    // The system picks the port, so it is read at the time of the call, when the server is
    // listening.
    url: () => `ws://127.0.0.1:${(server.address() as AddressInfo).port}`,
    routes: directRoutes,
    permissionOf: () => 'default',
    whenCaughtUp: async () => undefined,
    onBrokenOff: (conversationId) => void brokenOff.push(conversationId),
    wsTextFrameMaxBytes: 64,
    ...deps,
  });
  client.setUser('u1');
}

beforeEach(async () => {
  [lines, brokenOff, isSilent] = [[], [], false];
  // A frame that is still on its way when its test ends must not reach the next test.
  const [frames, reported]: [Fields[], Fields[]] = [[], []];
  [received, history, respond] = [frames, reported, respondLikeCloud];
  server = new WebSocketServer({
    host: '127.0.0.1',
    port: 0,
    // The handshake gets no answer for 50 ms and is then refused with 503. A client whose
    // handshake timeout is shorter gives up before the refusal.
    verifyClient: (_info, accept) => (isSilent ? void setTimeout(accept, 50, false, 503) : accept(true)),
  });
  server.on('connection', (socket) =>
    socket.on('message', (data: Buffer) => {
      const frame = fieldsOf(JSON.parse(data.toString()));
      // Because this handler holds the array itself, a test must empty `received` by setting its
      // length. A newly assigned array would stay empty.
      frames.push(frame);
      if (frame.event === REPORT_EVENT) reported.push(frame);
      // The frame is recorded before the responder runs, so `received.length - 1` is the index of
      // the frame being answered. The paged responders below count on that.
      const response = respond(frame, socket);
      if (response) socket.send(JSON.stringify({ event: frame.event, ...response }));
    }),
  );
  // The port is not known until the server listens.
  await once(server, 'listening');
  connect();
});

afterEach(() => {
  client.setUser(undefined);
  server.close();
});

describe('a turn', () => {
  test('continues on a new socket after a cut, and ends with one final frame', async () => {
    const id = client.beginTurn(TURN);
    say('第一段');
    await until(() => received.length === 1);
    // Drops the connection without a closing handshake, as a network failure does.
    for (const socket of server.clients) socket.terminate();
    // The next text must come after the client has noticed the cut, or it could go into the dead
    // socket.
    await until(() => lines.some((line) => line.includes('挂起 turn')));
    say('，第二段');
    await until(() => received.length === 2);
    client.endTurn({ conversationId: 'c1', runId: 'r1', ok: true });
    // Comes in the same tick as the first end. The one final frame carries the later outcome,
    // which is status 3 for a stop.
    client.endTurn({ conversationId: 'c1', runId: 'r1', ok: false, aborted: true });
    await closed();
    say('迟到');
    // Matching an array also checks its length, so there are exactly three frames. The last one
    // has the text from both sides of the cut.
    expect(snapshots()).toMatchObject([
      { sync_interaction_id: id, isStart: true, isFinal: false, streamingText: '第一段' },
      { sync_interaction_id: id, isStart: false, isFinal: false },
      { isFinal: true, status: 3, stepInfo: '任务已停止', streamingText: '第一段，第二段' },
    ]);
    expect(lines.join()).not.toContain('secret');
  });

  test("is reported with its topic's present permission, which the user may change meanwhile", async () => {
    let profile: PermissionProfile = 'full_access';
    // A function that reads the variable at each call lets the test change the permission between
    // the first frame and the final one.
    connect({ permissionOf: () => profile });
    client.beginTurn(TURN);
    say('第一段');
    await until(() => received.length === 1);
    profile = 'auto_approve';
    client.endTurn({ conversationId: 'c1', runId: 'r1', ok: true });
    await closed();
    expect(reports().map((frame) => conversationOf(frame).permission_mode)).toEqual(['full_access', 'auto_approve']);
  });

  test('is reported again only after the changes made elsewhere are read, once the network allows that', async () => {
    const connections: number[] = [];
    let caughtUp = Promise.resolve();
    connect({
      whenCaughtUp() {
        // Notes how many sockets are open whenever the client asks to catch up, which proves the
        // order of connecting and reading.
        connections.push(server.clients.size);
        return caughtUp;
      },
    });
    client.beginTurn(TURN);
    ask();
    await until(() => received.length === 1);
    let catchUp = () => {};
    // The executor runs at once, so catchUp is the real resolver from here on. This has to be in
    // place before the cut, as the reconnect waits for this promise.
    caughtUp = new Promise((resolve) => (catchUp = resolve));
    for (const socket of server.clients) socket.terminate();
    await until(() => lines.some((line) => line.includes('挂起 turn')));
    say('答完之后');
    await until(() => connections.length === 2);
    // The second wait began with a socket already open, yet no second frame has arrived. The
    // client therefore connects first, then reads the changes, and then reports.
    expect([connections, received.length]).toEqual([[1, 1], 1]);
    catchUp();
    await until(() => received.length === 2);
  });

  test.each(['local', 'cloud'] as const)(
    'of the %s agent is ended by the next run if this one could not',
    async (sandboxType) => {
      const root = await createRoot();
      const input = { ...TURN, sandboxType };
      const killed = await enter(root);
      // This turn is acknowledged before the connection fails, so the next run must find nothing
      // to do for it.
      client.beginTurn({ ...input, conversationId: 'reported' });
      client.endTurn({ conversationId: 'reported', runId: 'r1', ok: true });
      await closed();
      // From here on no new connection is accepted, so the two turns that follow exist just in the
      // local records.
      isSilent = true;
      client.beginTurn({ ...input, conversationId: 'ended' });
      client.onDelta({ conversationId: 'ended', runId: 'r1', text: '完整的回答', replace: false });
      const file = { kind: 'file', name: '报告.docx', url: 'https://q/a', taskId: 'f' } as const;
      // The file comes in a microtask, after endTurn has been called below. The end has to wait
      // for the `files` promise, or the record would lack the document.
      const files = Promise.resolve().then(() => client.onArtifact({ conversationId: 'ended', runId: 'r1', ...file }));
      client.endTurn({ conversationId: 'ended', runId: 'r1', ok: true, files });
      await files;
      client.beginTurn(input);
      say('第一段');
      client.updateTitle({ conversationId: 'c1', title: '新名称' });
      // Closing the store plays the end of the process. It is awaited so that the next store does
      // not open the folder while this one still uses it.
      await killed.close();
      expect(brokenOff).toEqual([]);

      [received.length, isSilent] = [0, false];
      const next = await enter(root);
      client.reportInterruptedTurns();
      await until(() => next.listInterrupted().length === 0);
      await closed();
      // The two turns may arrive in either order, so they are sorted by status before the
      // comparison.
      const ends = snapshots().sort((a, b) => Number(a.status) - Number(b.status));
      // The turn that had ended keeps its outcome and text. The one that was still running gets
      // status 1 and a text that asks to check the result.
      expect(ends).toMatchObject([
        { isFinal: true, status: 0, streamingText: '完整的回答' },
        { isFinal: true, status: 1, streamingText: expect.stringContaining('请先确认结果') },
      ]);
      expect(JSON.stringify(received)).toContain('"title":"新名称"');
      expect(JSON.stringify(received)).toContain('报告.docx');
      await next.close();
      // A third start reads the folder afresh, which shows that the records are gone from disk and
      // not just from memory.
      expect((await enter(root)).listInterrupted()).toEqual([]);
      // The cloud agent goes on without this computer.
      expect(brokenOff).toEqual(sandboxType === 'local' ? ['c1'] : []);
    },
  );

  test('of a schedule is reported once it has ended, or by the next run if this one could not', async () => {
    const root = await createRoot();
    const killed = await enter(root);
    // Without an outcome this records that a run is due. Called again for the same conversation,
    // it adds how the run ended.
    const expectRun = (conversationId: string, outcome = {}) =>
      client.expectFinalTurn({ ...TURN, conversationId, type: 'scheduled', ...outcome });
    // Each of these goes a different way: one is reported, two end unsent, one is deleted, and c1
    // stays without a result.
    for (const id of ['reported', 'ended', 'stopped', 'deleted', 'c1']) expectRun(id);
    // The same run is reported twice, as happens when its answer is corrected later.
    for (const text of ['完整的回答', '更正的回答']) {
      client.reportFinalTurn({ ...TURN, conversationId: 'reported', ok: true, text });
      await closed();
    }
    const ids = finals().map(({ sync_interaction_id: id }) => id);
    // Two final frames with one distinct id: the correction refers to the same interaction and
    // does not create a second one.
    expect([ids.length, new Set(ids).size]).toEqual([2, 1]);
    expectRun('ended', { ok: true, text: '等文件检查' });
    expectRun('stopped', { ok: false, aborted: true, text: '' });
    client.forgetUnsentTurns('deleted');
    await killed.close();

    received.length = 0;
    const next = await enter(root);
    client.reportInterruptedTurns();
    // The second call comes while the first is still at work, and must not make it report a turn
    // twice.
    client.reportInterruptedTurns();
    await until(() => next.listInterrupted().length === 0);
    await closed();
    const ends = finals().sort((a, b) => Number(a.status) - Number(b.status));
    // Three of the five are left, since the reported and the deleted one need no end. The stopped
    // one keeps its status 3 and its empty text.
    expect(ends).toMatchObject([
      { status: 0, streamingText: '等文件检查' },
      { status: 1, streamingText: expect.stringContaining('请先确认结果') },
      { status: 3, streamingText: '' },
    ]);
    // A run whose outcome was recorded is merely late. The one without an outcome counts as broken
    // off.
    expect(brokenOff).toEqual(['c1']);
    await next.close();
  });

  test.each(['local', 'cloud'] as const)(
    'of the %s agent keeps its half answer when the next run ends it, even if the first attempt fails',
    async (sandboxType) => {
      const root = await createRoot();
      const killed = await enter(root);
      client.beginTurn({ ...TURN, sandboxType, reportConvId: 'topic' });
      client.onThinking({ conversationId: 'c1', runId: 'r1', text: '先想想', replace: false });
      const file = { kind: 'file', name: '报告.docx', url: 'https://q/a', taskId: 'f' } as const;
      client.onArtifact({ conversationId: 'c1', runId: 'r1', ...file });
      say('说到一半');
      // The half answer is later read back from the history, which holds what has arrived here.
      // Closing the store earlier could lose it.
      await until(() => snapshots().at(-1)?.streamingText);
      await killed.close();

      const next = await enter(root);
      received.length = 0;
      // Each request now fails, including the one that reads the half answer. The turn must stay
      // recorded so that a later call can try again.
      respond = () => ({ code: '500' });
      client.reportInterruptedTurns();
      await until(() => lines.some((line) => line.includes('中断的轮次读取失败')));
      respond = respondLikeCloud;
      client.reportMissedEnds();
      await until(() => next.listInterrupted().length === 0);
      await closed();
      // One frame in all, so the failed attempt sent no end without the text. The notice follows
      // the half answer after a blank line and does not replace it.
      expect(snapshots()).toMatchObject([
        {
          isFinal: true,
          status: 1,
          reasoningText: '先想想',
          streamingText: expect.stringMatching(/^说到一半\n\n.*请先确认结果/),
        },
      ]);
      expect(extractSyncTopicFileBlocks(rowOf(reports()[0]!))).toMatchObject([{ name: '报告.docx' }]);
      await next.close();
    },
  );

  test.each([
    ['is cut', () => (respond = (_frame, socket) => void socket.terminate())],
    ["can't be opened", () => (isSilent = true)],
  ])('sends its final frame again if its connection %s', async (_name, breakConnection) => {
    connect({ retryPauseMs: 20 });
    // Saved before the connection is broken, because the first case overwrites the responder.
    const acknowledge = respond;
    breakConnection();
    client.reportFinalTurn({ ...TURN, ok: true, text: '完整的回答' });
    // The two cases fail at different points and log different lines, so any of these shows that
    // the first attempt is over.
    await until(() => lines.some((line) => /连接关闭|终帧未发|失败/.test(line)));
    [respond, isSilent] = [acknowledge, false];
    await closed();
    // The last frame is checked and not the number of them, as a frame may have arrived before its
    // connection was cut.
    expect(snapshots().at(-1)).toMatchObject({ isFinal: true, streamingText: '完整的回答' });
  });

  test('sends its final frame again if the network has gone without closing the connection', async () => {
    connect({ finalAckTimeoutMs: 500, retryPauseMs: 20 });
    let lost: WebSocket | undefined;
    const acknowledge = respond;
    respond = (frame, socket) => {
      // Keeps the first socket. Pausing it stops the reading while the connection stays open, so
      // the client gets no sign of the loss, and a replacement socket is read as usual.
      lost ??= socket;
      lost.pause();
      return acknowledge(frame, socket);
    };
    client.beginTurn(TURN);
    say('完整的');
    await until(() => lost);
    say('回答');
    client.endTurn({ conversationId: 'c1', runId: 'r1', ok: true });
    // The final frame can't be read from the paused socket, so its arrival means that the client
    // has opened another one.
    await until(() => finals().length > 0);
    expect(snapshots().at(-1)).toMatchObject({ isFinal: true, streamingText: '完整的回答' });
    // The paused socket would otherwise keep the server's client count above zero, and closed
    // would not resolve.
    lost?.terminate();
    await closed();
  });

  test('is sent once over an uplink that takes longer than the service may', async () => {
    connect({ finalAckTimeoutMs: 50, retryPauseMs: 5 });
    // Nothing is read for 500 ms, which is ten times the acknowledgement timeout.
    server.once('connection', (socket) => {
      socket.pause();
      setTimeout(() => socket.resume(), 500);
    });
    // 1,000 characters of 3 bytes each make an answer of about 3,000 bytes.
    client.reportFinalTurn({ ...TURN, ok: true, text: '字'.repeat(1_000) });
    await closed();
    // Exactly one frame: the short timeout must not make the client send the text again while it
    // is still on its way.
    expect(snapshots()).toMatchObject([{ isFinal: true }]);
  });

  test('that ends during an outage is ended as soon as the connection is back, although the next has begun', async () => {
    // With a retry pause of a minute, a timed retry can't come to the test's rescue. The end has
    // to go out because of reportMissedEnds.
    connect({ finalAckTimeoutMs: 50, retryPauseMs: 60_000 });
    const unfinished = await enter(await createRoot());
    const first = client.beginTurn(TURN);
    const file = { kind: 'file', name: '报告.docx', url: 'https://q/a', taskId: 'f' } as const;
    client.onArtifact({ conversationId: 'c1', runId: 'r1', ...file });
    await until(() => received.length === 1);
    // The final frame goes into a connection that is already dead.
    isSilent = true;
    // The open sockets are no longer read, so the final frame gets no acknowledgement.
    for (const socket of server.clients) socket.pause();
    client.endTurn({ conversationId: 'c1', runId: 'r1', ok: true });
    client.beginTurn({ ...TURN, runId: 'r2' });
    await until(() => lines.some((line) => line.includes('终帧未送达')));
    for (const socket of server.clients) socket.terminate();
    await until(() => server.clients.size === 0);
    [received.length, isSilent] = [0, false];
    client.reportMissedEnds();
    await until(() => unfinished.listEnded().length === 0);
    // The first turn is ended under its own id. The second has begun but must not be ended along
    // with it.
    expect(finals()).toMatchObject([{ sync_interaction_id: first, status: 0 }]);
    expect(extractSyncTopicFileBlocks(rowOf(received[0]!))).toMatchObject([{ name: '报告.docx' }]);

    // A quit waits until the service has read the end, or the next run would report it again.
    client.endTurn({ conversationId: 'c1', runId: 'r2', ok: false, aborted: true });
    await client.waitForFinalFrames();
    // Checked at once, without polling: the promise above must not resolve before the record is
    // removed.
    expect(unfinished.listEnded()).toEqual([]);
    await closed();
    await unfinished.close();
  });

  test('asked during an outage arrives before the next one', async () => {
    connect({ retryPauseMs: 60_000 });
    isSilent = true;
    const first = client.beginTurn(TURN);
    client.endTurn({ conversationId: 'c1', runId: 'r1', ok: true });
    await until(() => lines.some((line) => line.includes('终帧未发')));
    isSilent = false;
    // The retry pause is a minute, so it is the start of this turn that brings the waiting one
    // along.
    const second = client.beginTurn({ ...TURN, runId: 'r2' });
    await until(() => received.length > 1);
    // Sending the new turn first would put the two questions in the wrong order in the topic.
    expect(snapshots().map((row) => row.sync_interaction_id)).toEqual([first, second]);
  });

  test('whose end was never reported is stopped by the next one', async () => {
    const first = client.beginTurn(TURN);
    say('第一段');
    client.beginTurn({ ...TURN, runId: 'r2' });
    await until(() => finals().length > 0);
    // Beginning another turn in the same conversation ends the open one as stopped, with the text
    // it had so far.
    expect(finals()).toMatchObject([{ sync_interaction_id: first, status: 3, streamingText: '第一段' }]);
  });

  test('that the cloud never heard of is not reported after its task was deleted', async () => {
    connect({ retryPauseMs: 5 });
    const unfinished = await enter(await createRoot());
    client.beginTurn({ ...TURN, conversationId: 'known' });
    client.onDelta({ conversationId: 'known', runId: 'r1', text: '一', replace: false });
    // Once this frame has arrived, the cloud knows of the topic. The turn that begins below gets
    // no connection and stays unknown to it.
    await until(() => received.length === 1);
    isSilent = true;
    for (const socket of server.clients) socket.terminate();
    client.beginTurn(TURN);
    for (const conversationId of ['c1', 'known']) {
      client.endTurn({ conversationId, runId: 'r1', ok: false });
      // The same call is made for both, so the difference in the result comes from what had been
      // sent before.
      client.forgetUnsentTurns(conversationId);
    }
    isSilent = false;
    client.reportMissedEnds();
    await until(() => unfinished.listEnded().length === 0);
    await closed();
    // The known topic still gets its end, as it would otherwise look as if it were running.
    // Nothing of c1 appears.
    expect(snapshots()).toMatchObject([{ streamingText: '一' }, { isFinal: true, streamingText: '一' }]);
    await unfinished.close();
  });

  test('that waits for moderation still gets its final frame after the next one has begun', async () => {
    let release = () => {};
    connect({ waitForFinalModeration: () => new Promise((resolve) => (release = resolve)) });
    const first = client.beginTurn(TURN);
    say('完整的回答');
    client.endTurn({ conversationId: 'c1', runId: 'r1', ok: true });
    client.beginTurn({ ...TURN, runId: 'r2' });
    say('下一轮', 'r2');
    // The client must have asked for moderation by now. Otherwise release would still be the empty
    // function, and the final frame would not come.
    release();
    await until(() => finals().length > 0);
    // The text of the next turn must not leak into the final frame of this one, although both
    // belong to one conversation.
    expect(finals()).toMatchObject([{ sync_interaction_id: first, streamingText: '完整的回答' }]);
  });

  // In the second case nothing is changed on the client: the locker simply names another user than
  // the one that the client was set to.
  test.each([
    ['a reset', () => client.reset(), locker.getUid],
    ["the next user's credential", () => {}, () => 'u2'],
  ])('is not sent after %s', async (_, change, getUid) => {
    connect({ locker: { ...locker, getUid }, retryPauseMs: 5 });
    client.reportFinalTurn({ ...TURN, ok: true, text: '甲的内容' });
    // Runs in the same tick as the report, before a connection can have been opened for it.
    change();
    await client.waitForFinalFrames();
    client.setUser(undefined);
    await closed();
    expect(received).toEqual([]);
  });

  test('is kept alive for a limited time, and closes without an acknowledgement', async () => {
    connect({ keepaliveIntervalMs: 20, keepaliveMaxMs: 1_000, finalAckTimeoutMs: 1_000 });
    // With no acknowledgement at all, the final frame has to rely on its timeout to close the
    // connection.
    respond = () => undefined;
    client.beginTurn(TURN);
    const stopped = () => lines.find((line) => line.includes('保活停止'));
    await until(stopped);
    // Four digits mean at least 1,000 ms, so keeping alive did not stop before its limit.
    expect(stopped()).toMatch(/elapsed=\d{4}ms/);
    expect(received.length).toBeGreaterThan(1);
    client.endTurn({ conversationId: 'c1', runId: 'r1', ok: true });
    await closed();
    expect(lines.join()).toContain('reason=final-ack-timeout');
  });

  test('is not kept alive with an open card while an answer may have been missed', async () => {
    let catchUp = () => {};
    let caughtUp = Promise.resolve();
    connect({ keepaliveIntervalMs: 20, whenCaughtUp: () => caughtUp });
    client.beginTurn(TURN);
    ask();
    // The card itself and further frames arrive while the client is up to date, which shows that
    // an open card alone does not stop the repetition.
    await until(() => received.length === 3);
    caughtUp = new Promise((resolve) => (catchUp = resolve));
    // Leaves time for a frame that was already under way. The 100 ms after it would cover five
    // intervals of 20 ms.
    await delay(50);
    const sent = received.length;
    await delay(100);
    expect(received.length).toBe(sent);
    client.clearAskUser({ conversationId: 'c1', runId: 'r1', interruptId: 'i' });
    // Closing the card is news and goes out at once, even while catching up is still pending.
    await until(() => received.length === sent + 1);
    ask();
    await until(() => received.length === sent + 2);
    catchUp();
    // With the changes read, the open card is repeated again without any further call.
    await until(() => received.length > sent + 2);
  });

  test('with a fast answer sends few snapshots, and still delivers a card', async () => {
    connect({ wsTextFrameMaxBytes: undefined });
    client.beginTurn(TURN);
    // Each snapshot carries the whole text so far. Sending one per piece would add up to 100 × (1
    // + … + 400), about 8 million characters, for an answer of 40,000.
    for (let piece = 0; piece < 400; piece += 1) {
      say('字'.repeat(100));
      // Gives the event loop a turn, so that the socket can work between two pieces.
      await new Promise(setImmediate);
    }
    ask();
    await until(() => JSON.stringify(received.at(-1) ?? '').includes('继续吗'));
    // Fewer than one frame for every ten pieces.
    expect(received.length).toBeLessThan(40);
  });

  test('sends a card again that was lost with its connection, although the agent waits in silence', async () => {
    connect({ retryPauseMs: 20 });
    // The connection is cut before the ping behind the card is answered.
    respond = (_frame, socket) => void socket.terminate();
    client.beginTurn(TURN);
    ask();
    await until(() => received.length === 1);
    respond = respondLikeCloud;
    // No call is made on the client after the cut, so the second frame is the client's own doing.
    await until(() => received.length === 2);
    expect(JSON.stringify(received[1])).toContain('继续吗');
  });

  test('reported in one go can be read back, and then takes its points', async () => {
    const artifacts = [
      { kind: 'image', name: 'a.png', url: 'https://q/a.png', taskId: 'f1' },
      { kind: 'file', name: '表.XLSX', url: 'https://q/b', taskId: 'f2' },
    ] as const;
    client.reportFinalTurn({ ...TURN, type: 'scheduled', ok: true, text: ' 好了 ', artifacts: [...artifacts] });
    await closed();
    expect(snapshots()).toMatchObject([{ isStart: true, isFinal: true, streamingText: '好了' }]);
    // The type follows from the name, also with its extension in capitals. The second URL has no
    // extension to go by.
    expect(extractSyncTopicFileBlocks(rowOf(received[0]!))).toMatchObject([
      { name: 'a.png', fileId: 'f1', mimeType: 'image/png' },
      { name: '表.XLSX', url: 'https://q/b', mimeType: expect.stringContaining('spreadsheet') },
    ]);
    respond = () => ({ code: '0' });
    client.updateTitle({ conversationId: 'c1', title: '新名字' });
    // The query was the first title and has been replaced. The present title and one that was not
    // used here don't count.
    expect(['你好', '新名字', '别的'].filter((title) => client.isFormerTitle('c1', title))).toEqual(['你好']);
    await client.sendConsumedPoints({ conversationId: 'c1', interactionId: 'r1', consumedPoints: 3 });
    const conversations = [{ conv_id: 'c1', title: '新名字', interactions: [{ consumedPoints: 3 }] }];
    // The points travel with the new title and the type that the turn was reported with, and
    // 'local' is written as 'pc'.
    expect(received[1]).toMatchObject({ data: { type: 'scheduled', sandboxtype: 'pc', conversations } });
  });
});

describe('topic requests', () => {
  const topic = (conv_id: string, last_message_at: number, status?: string) => ({ conv_id, last_message_at, status });

  // In the first case, b is dropped because a later page calls it deleted, and the third answer
  // serves one more read after the end. In the second, the oldest time stays 9, so reading on
  // would bring the same page again. In the third, the times fall from page to page, so nothing
  // but the limit stops the reading.
  test.each([
    [
      'to its end',
      [
        { items: [topic('a', 9), topic('b', 8)], has_more: true },
        { items: [topic('a', 7), topic('b', 7, 'deleted')] },
        { items: [topic('a', 9)], has_more: true },
      ],
      true,
    ],
    [
      'until the cursor sticks',
      [
        { items: [topic('a', 9)], has_more: true },
        { items: [topic('a', 9)], has_more: true },
      ],
      false,
    ],
    [
      'up to the page limit',
      Array.from({ length: 41 }, (_, page) => ({ items: [topic('a', 99 - page)], has_more: true })),
      false,
    ],
  ])('the list is read %s', async (_, pages, complete) => {
    respond = () => ({ code: '0', data: pages[received.length - 1] });
    expect(await client.queryAllTopics()).toMatchObject({ items: [{ conv_id: 'a' }], complete });
  });

  test('the list has topics that were used after the time of this computer, whose clock may be slow', async () => {
    const usedAt = Date.now() + 3600_000;
    respond = () => {
      const { data } = received.at(-1) as unknown as { data: { last_message_at: string } };
      // The topic appears only if the request's time lies beyond it, an hour ahead of the local
      // clock. A client that started from its own time would get an empty list.
      return { code: '0', data: { items: usedAt < Number(data.last_message_at) ? [topic('a', usedAt)] : [] } };
    };
    expect(await client.queryAllTopics()).toMatchObject({ items: [{ conv_id: 'a' }], complete: true });
  });

  test('the list has a topic that gets a message between two pages', async () => {
    // The second page ends the list, but by then a topic has moved to the top, past the part
    // already read. A further read from the start finds it.
    const pages = [
      { items: [topic('a', 9)], has_more: true },
      { items: [] },
      { items: [topic('moved', 10), topic('a', 9)] },
    ];
    respond = () => ({ code: '0', data: pages[received.length - 1] });
    const { items } = await client.queryAllTopics();
    expect(items.map(({ conv_id }) => conv_id)).toEqual(['a', 'moved']);
  });

  test.each([
    ['QueryTopics 响应无法解析', () => client.queryAllTopics(), { code: '500', data: {} }],
    ['itemsLen=(未知)', () => client.queryAllConversations({ convId: 'a' }), { data: { conv_id: 'a', items: {} } }],
    ['（7 太长）', () => client.updateTopicTitle({ convId: 'a', title: 't' }), { code: 7, message: '太长' }],
    [
      'InvokeRsp 未被接受（409 已结束）',
      () => client.reportMobileInvokeRsp({ convId: 'a', askUserId: 'q', answers: [] }),
      { code: '409', message: '已结束' },
    ],
    ['不匹配 expect=a got=b', () => client.deleteTopic({ convId: 'a' }), { data: { conv_id: 'b' } }],
  ])('fails with %s', async (message, request, response) => {
    // A frame with another event name comes first. The client has to pass over it and wait for the
    // reply to its own request.
    respond = (_, socket) => (socket.send('{"event":"Other"}'), response);
    await expect(request()).rejects.toThrow(message);
    await closed();
  });

  test('a bulk deletion derives what succeeded', async () => {
    respond = () => ({ data: { conv_ids: [], failed_conv_ids: ['b', 'x'] } });
    const result = await client.deleteTopics({ convIds: ['a', ' a ', 'b'], sandboxType: 'local' });
    // The reply names no successes, so a counts as deleted because it was requested and is not
    // among the failed. The failed x was not requested and is left out.
    expect(result).toEqual({ conv_ids: ['a'], failed_conv_ids: ['b'] });
    // ' a ' is trimmed and then recognised as a duplicate of 'a'.
    expect(received).toMatchObject([{ data: { conv_ids: ['a', 'b'], sandboxtype: 'pc' } }]);
  });

  test('a reset fails a request that is waiting', async () => {
    // The reset happens while the request waits for its reply, and no reply follows.
    respond = () => void client.reset();
    await expect(client.queryAllTopics()).rejects.toThrow('账号已切换');
  });

  test('a silent handshake fails as a connection error', async () => {
    isSilent = true;
    // 20 ms are over before the server refuses at 50 ms, so the failure is the client's own
    // timeout and not the 503.
    connect({ handshakeTimeoutMs: 20 });
    await expect(client.topicRead({ convId: 'a' })).rejects.toSatisfy(isConnectError);
  });

  test('a failure to reach the service counts as unsent, so that it is retried after a sleep', async () => {
    connect({ url: () => 'ws://127.0.0.1:1' });
    await expect(client.topicRead({ convId: 'a' })).rejects.toSatisfy(isUnsent);
  });

  test('the credential is not sent to another host without TLS', async () => {
    // The other tests connect without TLS as well, but to the loopback address. It is the foreign
    // host that makes the client refuse.
    connect({ url: () => 'ws://reports.test' });
    await expect(client.queryAllTopics()).rejects.toThrow('wss');
  });
});
