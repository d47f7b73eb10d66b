/*
 * Tests the cloud agent and the topic service from the desktop's side, over its sockets, with a
 * new cloud and data directory for each test. Requests go through small helpers that open a
 * connection, send a frame and wait for the reply. Where a test needs an event from elsewhere,
 * such as a due task or a change by another device, it calls the cloud object directly.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { type Fields, fieldsOf, itemsOf } from '#shared/lib/fields';
import { FUSED_GLOBAL_MEMORY_FILE_NAME } from '#shared/mirror/protocol';
import { ACCOUNTS } from './accounts.ts';
import { type Cloud, startCloud } from './cloud.ts';
import { connectDesktop, reportFrame } from './testing/desktop-socket.ts';

const { uid } = ACCOUNTS[0];
let dir: string;
/**
 * Reassigned by the restart test, so that afterEach closes the instance that is running.
 */
let cloud: Cloud;

beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), 'cloud-'));
  cloud = await startCloud({ dir });
});
afterEach(async () => {
  // The cloud is closed before its directory is removed, so it no longer uses the files.
  await cloud.close();
  await rm(dir, { recursive: true, force: true });
});

describe('the cloud agent', () => {
  /** Sends one request and returns the `msgDetail` of all its replies. */
  async function ask(part: object): Promise<Fields[]> {
    // Each call has its own connection, so the collected frames belong to this request alone.
    const desktop = await connectDesktop(cloud, 'cloudChat');
    const id = randomUUID();
    const params = { id, sessionId: 'session', message: { role: 'user', parts: [part] } };
    desktop.send({ sandboxType: 'cloud', userId: uid, jsonrpc: '2.0', id, method: 'message/stream', params });
    await desktop.until('"isFinal":true');
    // msgDetail is itself a JSON string inside the frame and has to be parsed a second time.
    return desktop.frames.map(({ msgDetail }) => fieldsOf(JSON.parse(String(msgDetail))));
  }
  const partsOf = (replies: Fields[]) =>
    replies.flatMap(({ result }) => itemsOf(fieldsOf(fieldsOf(result).artifact).parts));
  const query = (name: string, payload: object) =>
    ask({ kind: 'data', data: { events: [{ header: { namespace: 'AgentEvent', name }, payload }] } });
  // Cron answers are read from the payload of the first reply, while memory answers arrive as
  // artifact parts.
  const cron = async (payload: object) => fieldsOf((await query('CronQuery', payload))[0]!.payload);

  test("plays the model's scenes, and serves a written file only under its signed URL", async () => {
    const parts = partsOf(await ask({ kind: 'text', text: '写文件 计划.md' }));
    // The text arrives in several parts, so it is joined before the comparison.
    expect(parts.map(({ text }) => text).join('')).toContain('**计划.md** 已经写好');
    const url = String(fieldsOf(parts.find(({ file }) => file)?.file).fileUrl).replace('https:', 'http:');
    expect(await (await fetch(url)).text()).toContain('# 工作总结');
    // Without the query the URL has lost its signature, and the same file is refused.
    expect((await fetch(url.split('?')[0]!)).status).toBe(403);
  });

  test('refuses a scripted handshake once', async () => {
    // The list holds one status, so the first handshake uses it up and the second connects.
    cloud.control.cloudAgent.nextHandshakes = [401];
    await expect(connectDesktop(cloud, 'cloudChat')).rejects.toThrow('401');
    await connectDesktop(cloud, 'cloudChat');
  });

  test("fuses a device's memory snapshot with that of the second device", async () => {
    const content = JSON.stringify({ summaryMarkdown: '喜欢表格' });
    const body = { fileName: 'global_summary_device_a.md', content };
    await query('MemoryQuery', { action: 'MemoryFileWrite', params: { body } });
    cloud.control.cloudAgent.secondDeviceSummary = '常出差';
    const read = { action: 'MemoryFileRead', params: { body: { fileName: FUSED_GLOBAL_MEMORY_FILE_NAME } } };
    // In UTF-8 each of the seven Chinese characters takes 3 bytes and each of the three line
    // breaks 1, so 21 + 3 = 24.
    const ans = { ok: true, content: '喜欢表格\n\n常出差\n', contentBytes: 24 };
    expect(partsOf(await query('MemoryQuery', read))).toMatchObject([{ data: { commands: [{ payload: { ans } }] } }]);
  });

  test('fires a one-time task once and keeps its run, and refuses a past date', async () => {
    const add = (time: number) => {
      const schedule = { kind: 'at', at: new Date(time).toISOString() };
      const job = { name: '提醒', deleteAfterRun: true, schedule, payload: { message: '列出' } };
      return cron({ action: 'add', params: { job } });
    };
    expect(await add(Date.now() - 1000)).toMatchObject({ status: false });
    // One hour ahead. The test passes this time to fireDue, so it does not have to wait for the
    // clock.
    const at = Date.now() + 3_600_000;
    const jobId = fieldsOf((await add(at)).ans).id;
    // An ISO string keeps milliseconds, so the next run equals the given time exactly.
    expect((await cron({ action: 'list' })).ans).toMatchObject({ jobs: [{ id: jobId, state: { nextRunAtMs: at } }] });
    cloud.cron.fireDue(at);
    // The second call must start nothing: the entries below have to match in number, so a second
    // run would fail the test.
    cloud.cron.fireDue(at);
    // The run goes on after fireDue returns, so the test polls until its entry is complete.
    await expect
      .poll(async () => (await cron({ action: 'runs', jobId })).ans, { timeout: 20_000 })
      .toMatchObject({ entries: [{ status: 'ok', summary: expect.stringContaining('文件夹是空的') }] });
    // deleteAfterRun has removed the job, although its runs could still be queried by id.
    expect((await cron({ action: 'list' })).ans).toMatchObject({ jobs: [] });
  });
});

describe('the topic service', () => {
  async function request(event: string, data: object, account?: (typeof ACCOUNTS)[number]): Promise<Fields> {
    const desktop = await connectDesktop(cloud, 'conversationReport', account);
    desktop.send({ event, data });
    return fieldsOf((await desktop.until(event)).data);
  }

  test('keeps a reported turn across a restart, for its user only, and ignores a late snapshot', async () => {
    const desktop = await connectDesktop(cloud, 'conversationReport');
    desktop.send(reportFrame('a', '写好了', true));
    // A shorter, unfinished snapshot that arrives after the final one; the stored text has to stay
    // "写好了".
    desktop.send(reportFrame('a', '写', false));
    desktop.send({ event: 'QueryTopics', data: {} });
    // Waiting for this answer gives the cloud time to handle both reports before it is closed.
    await desktop.until('QueryTopics');
    expect(desktop.frames[0]).toMatchObject({ code: '0', data: { sync_interaction_id: 'turn-1' } });
    await cloud.close();
    // The same directory is used again, so what the new instance knows comes from the saved data.
    cloud = await startCloud({ dir });

    expect(await request('QueryConversations', { conv_id: 'a' })).toMatchObject({
      items: [{ seq: 1, response: { directives: [{ payload: { streamingText: '写好了' } }] } }],
    });
    expect(await request('QueryTopics', { sandboxtype: 'pc-1' }, ACCOUNTS[1])).toMatchObject({ items: [] });
  });

  test('pages through topics that were made in the same instant', async () => {
    // The loop can create all three within one millisecond, yet paging by time must neither skip
    // nor repeat a topic.
    for (const conv_id of ['a', 'b', 'c']) cloud.topics.addTurn(uid, { conv_id }, '问', '答');
    const first = await request('QueryTopics', { page_size: 2, last_message_at: String(Date.now()) });
    expect(first).toMatchObject({ items: [{ conv_id: 'c' }, { conv_id: 'b' }], has_more: true });
    // The time of the last item is the cursor for the next page: after "c" and "b" only "a" may
    // follow.
    const last_message_at = String(itemsOf(first.items)[1]!.last_message_at);
    expect(await request('QueryTopics', { last_message_at })).toMatchObject({ items: [{ conv_id: 'a' }] });
  });

  test("pushes another device's change, but not the computer's own or another user's", async () => {
    const relay = await connectDesktop(cloud, 'phoneRelay');
    cloud.topics.ensure(uid, { conv_id: 'a' });
    await request('UpdateTopicTitle', { conv_id: 'a', title: '自己改的' });
    cloud.topics.addTurn(ACCOUNTS[1].uid, { conv_id: 'b' }, '问', '答');
    // Deleted last and not through the computer's socket, so this is the one change that should be
    // pushed.
    cloud.topics.delete(uid, 'a');
    await relay.until('deleted');
    // The match requires exactly one frame, so a push for the computer's own rename or for the
    // other user's topic would fail here.
    expect(relay.frames).toMatchObject([{ payload: { conv_id: 'a', status: 'deleted' } }]);
  });
});
