/*
 * Runs the feedback service against a real HTTP server on the loopback interface, with a temporary
 * directory for logs and packs. Each test queues replies by path, calls the service, then inspects
 * the recorded requests and often the main log file. The server, the directory and the queues are
 * created anew for every test, so nothing carries over between them.
 */
import { once } from 'node:events';
import { mkdir, mkdtemp, readFile, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { type Server, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { unzipSync } from 'fflate';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type Logger, createLogger, directRoutes } from '#core/base';
import type { FeedbackSubmission, FeedbackVote } from '#shared/bridge/feedback';
import { FeedbackService } from './feedback-service.ts';
import { packFeedbackLogs } from './log-pack.ts';
import { composeFeedbackContent } from './submission.ts';

/**
 * A string body is sent as it stands, which allows invalid JSON; other values are encoded as JSON.
 */
type Reply = [status: number, body?: unknown];

let dir: string;
let log: Logger;
let server: Server;
let origin: string;
let service: FeedbackService;
/** Queued replies by path; the last one repeats. */
let replies: Record<string, Reply[]>;
let received: { path: string; body: Buffer }[];

// The service comes last because it needs the logger, and its base URL reads `origin`, which is
// known once the server listens.
beforeEach(async () => {
  dir = await mkdtemp(join(tmpdir(), 'feedback-'));
  log = createLogger(join(dir, 'logs'));
  [replies, received] = [{}, []];
  server = createServer(async (request, response) => {
    // The query is dropped, so a signed upload URL matches its plain path in `replies`.
    const path = request.url!.split('?')[0]!;
    received.push({ path, body: await buffer(request) });
    // A path without queued replies gets a successful, empty answer.
    const queue = replies[path] ?? [[200, { code: 0, data: {} }]];
    // Takes replies off the queue until one is left, so `[503, 200]` answers 503 once and 200 from
    // then on.
    const [status, body = ''] = queue.length > 1 ? queue.shift()! : queue[0]!;
    response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system pick a free port, which can be read only after the server is listening.
  await once(server, 'listening');
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  service = new FeedbackService({
    log,
    packDir: join(dir, 'packs'),
    account: {
      ensure: async () => 'the-credential',
      invalidate: async () => undefined,
      getUid: () => '260086000111',
      getDeviceId: async () => 'device-1',
    },
    routes: directRoutes,
    appVersion: '1.0.0',
    platformAgentId: () => 'platform',
    baseUrl: () => origin,
  });
});
// Open keep-alive connections would hold the server up, so they are closed as well. The directory
// goes last, after the logger has been disposed of.
afterEach(async () => {
  log.dispose();
  server.closeAllConnections();
  server.close();
  await rm(dir, { recursive: true, force: true });
});

const submission: FeedbackSubmission = { type: 'PROBLEM', content: '打不开', tags: ['卡顿'], logScope: 'NONE' };
/**
 * The data is Base64 of the name, so a one-letter picture decodes to one byte. The upload test
 * relies on this for `fileLength: 1`.
 */
const picture = (content: string, mime = 'image/png') => ({ name: `${content}.png`, mime, data: btoa(content) });
const bodyOf = (path: string) => JSON.parse(String(received.find((entry) => entry.path === path)!.body));
/**
 * Log folders are named after the date at UTC+8, hence the eight hours added before the date is
 * cut out.
 */
const mainLog = () =>
  readFile(join(log.logDir, new Date(Date.now() + 8 * 3600_000).toISOString().slice(0, 10), 'main.log'), 'utf8');

test('adds tags and version to the content and measures its length in code points', () => {
  const compose = (content: string, ...tags: string[]) => composeFeedbackContent(content, tags, '1.0.0');
  expect(compose(' 打不开 ', '卡顿', '闪退')).toBe('【卡顿】【闪退】打不开\n（客户端版本：1.0.0）');
  expect(compose(' ', '卡顿')).toBe('【卡顿】\n（客户端版本：1.0.0）');
  expect(() => compose(' ')).toThrow('反馈内容不能为空');
  // `𠮷` takes two UTF-16 units, so 512 of them pass only if the limit counts code points.
  expect(compose('𠮷'.repeat(512))).toContain('𠮷'.repeat(512));
  expect(() => compose('字'.repeat(513), '卡顿')).toThrow('反馈内容不能超过 512 个字符');
  // The text may hold 512 characters and the whole content 1000, so here the overlong tag must
  // give way.
  expect([...compose('𠮷'.repeat(512), '长'.repeat(900))]).toHaveLength(1000);
});

test('uploads each image to its own URL and continues after a failed upload', async () => {
  const target = (name: string) => ({ uploadUrl: `${origin}/put/${name}?signature=sign-${name}` });
  // Three targets, one for each attachment that is expected to be accepted.
  replies['/submit'] = [
    [200, { data: { feedbackId: 'F1', attachmentUploadList: [target('a'), target('b'), target('c')] } }],
  ];
  // The error reply repeats the signature, which lets the check below prove that reply bodies
  // don't leak it into the log.
  replies['/put/a'] = [[403, '<Expected>sign-a</Expected>']];
  // `no` is refused for its type. `d` is refused by the limit of 4 although just three were
  // accepted, so the refused file still takes up a place.
  const attachments = ['a', 'b', 'no', 'c', 'd'].map((name) => picture(name, name === 'no' ? 'text/html' : undefined));
  await service.submit({ ...submission, srcChannel: 'other', contactInfo: ' lin@example.com ', attachments });

  expect(bodyOf('/submit').feedback).toMatchObject({
    srcChannel: 'web',
    contactInfo: 'lin@example.com',
    agentInfo: { agentId: 'platform' },
    attachmentRequireList: [{ fileLength: 1 }, { fileLength: 1 }, { fileLength: 1 }],
  });
  // `submit` resolves before the uploads are done, so the test waits for the line that ends them.
  await expect.poll(() => mainLog()).toContain('后台上传结束');
  // The first request is the submission itself. The rest must arrive in attachment order, with `b`
  // and `c` following the failed `a`.
  const sent = received.slice(1).map(({ path, body }) => `${path} ${String(body)}`);
  expect(sent).toEqual(['/put/a a', '/put/b b', '/put/c c']);
  const lines = await mainLog();
  expect(lines).toContain('附件被拒绝 name=d.png: 超出数量上限 4');
  expect(lines).toContain('attachment upload failed index=0 name=a.png: FeedbackHttpError');
  for (const secret of ['sign-', 'lin@example.com', '打不开', 'the-credential', '260086000111', 'device-1']) {
    expect(lines).not.toContain(secret);
  }
});

test('submits feedback without logs when packing them fails', async () => {
  // A plain file where the pack directory should be makes packing fail.
  await writeFile(join(dir, 'packs'), 'in the way');
  expect(await service.submit({ ...submission, logScope: 'ONE_DAY' })).toEqual({});
  expect(bodyOf('/submit').feedback).not.toHaveProperty('logsLength');
  expect(await mainLog()).toContain('日志打包失败，降级为无日志提交');
});

// Each row gives the queued replies, the expected error message, if any, and the number of
// requests. A 503 is retried, hence 2, while a 400 is not.
test.each<[string, Reply[], string | undefined, number]>([
  ['a temporarily unavailable service', [[503], [200, { code: 'success' }]], undefined, 2],
  ['an empty response', [[200]], undefined, 1],
  ['an HTTP error', [[400]], '反馈服务暂时无法处理请求（HTTP 400），请稍后重试', 1],
  ['an error code with HTTP 200', [[200, { code: 1001, desc: '内容重复' }]], '内容重复（code=1001）', 1],
  ['a nested error code without a message', [[200, { data: { code: 7 } }]], '反馈接口调用失败（code=7）', 1],
  ['an HTML response', [[200, '<html>']], '反馈接口返回了非法 JSON', 1],
])('%s', async (_name, given, failure, requests) => {
  replies['/submit'] = given;
  const submitted = service.submit(submission);
  if (failure) await expect(submitted).rejects.toThrow(failure);
  else await submitted;
  expect(received).toHaveLength(requests);
});

test('sends a vote with the message ids and rejects one without them', async () => {
  const vote: FeedbackVote = {
    sessionId: ' s1 ',
    messageId: 'm1',
    likeOrDislike: 'LIKE',
    query: '问',
    answer: '答'.repeat(9000),
  };
  await expect(service.like({ ...vote, messageId: ' ' })).rejects.toThrow('缺少回答关联标识');
  await expect(service.like({ ...vote, likeOrDislike: 'like' as 'LIKE' })).rejects.toThrow('无效的评价类型');
  // Both invalid votes must fail before a request is sent.
  expect(received).toEqual([]);
  await service.like(vote);
  expect(bodyOf('/like')).toMatchObject({ intent: 'ANSWER', sessionId: 's1', query: '问', answer: '答'.repeat(8000) });
});

test('lists, reads and deletes earlier feedback', async () => {
  replies['/query-list'] = [[200, { code: 0, data: { feedbackList: [{ feedbackId: 'F1' }] } }]];
  replies['/query-by-id'] = [[200, { code: 0, data: { feedbackList: { feedbackId: 'F1', content: '好' } } }]];
  // The reply has no pagination data, so the total falls back to the length of the list.
  expect(await service.list()).toEqual({ total: 1, feedbackList: [{ feedbackId: 'F1' }] });
  await service.list({ limit: 500 });
  await service.list({ limit: 0, start: '20', type: 'PROBLEM' });
  // The limit defaults to 20 and is clamped: 500 becomes 100 and 0 becomes 1.
  expect(received.map(({ body }) => JSON.parse(String(body)))).toMatchObject([
    { paginationReq: { limit: 20 }, type: 'BOTH' },
    { paginationReq: { limit: 100 } },
    { paginationReq: { limit: 1, start: '20' }, type: 'PROBLEM' },
  ]);
  // For a single record the service puts an object, not an array, in `feedbackList`, and that
  // object is what comes back.
  expect(await service.detail(' F1 ')).toEqual({ feedbackId: 'F1', content: '好' });
  await expect(service.remove(' ')).rejects.toThrow('反馈编号不能为空');
  await service.remove('F1');
  expect(received.at(-1)!.path).toBe('/delete');
});

test('a log pack contains the most recent log days and excludes secrets and symlinks', async () => {
  // 17:00 UTC on 9 March is already 01:00 on 10 March at UTC+8, so two days means the 10th and the
  // 9th.
  const now = new Date('2026-03-09T17:00:00Z');
  const files = {
    '2026-03-10/agent/run.log': 'key=s3cret-key',
    '2026-03-09/main.log': 'yesterday',
    '2026-03-08/main.log': 'too old',
    'notes.txt': 'kept',
  };
  for (const [path, text] of Object.entries(files)) {
    await mkdir(join(log.logDir, path, '..'), { recursive: true });
    await writeFile(join(log.logDir, path), text);
  }
  await symlink('/etc/hostname', join(log.logDir, 'link.txt'));
  // Registers the text to redact. In the pack its 10 characters turn into `***_10`.
  log.guard(() => ['s3cret-key']);
  const packDir = join(dir, 'packs');
  await mkdir(packDir);
  await writeFile(join(packDir, 'old.zip'), '');
  // Dates the old pack to 1970, so that making a new one removes it.
  await utimes(join(packDir, 'old.zip'), 0, 0);

  const pack = await packFeedbackLogs({ log, packDir, days: 2, now });
  const bytes = await readFile(pack.zipPath);
  const packed = Object.entries(unzipSync(bytes)).map(([name, content]) => [name, Buffer.from(content).toString()]);
  expect(Object.fromEntries(packed)).toEqual({
    'pelvodevu-logs/2026-03-10/agent/run.log': 'key=***_10',
    'pelvodevu-logs/2026-03-09/main.log': 'yesterday',
    'pelvodevu-logs/notes.txt': 'kept',
  });
  expect(pack.logsLength).toBe(bytes.length);
  await expect(readFile(join(packDir, 'old.zip'))).rejects.toThrow('ENOENT');
});

test('reads the form configuration and marks a reply as read', async () => {
  // The flag is a number here, and the service passes it on only as a string, so it must be
  // missing from the result.
  replies['/initial'] = [[200, { code: 0, data: { feedbackReplyFlag: 1, feedbackTypeConfig: ['PROBLEM'] } }]];
  expect(await service.initial()).toEqual({ feedbackTypeConfig: ['PROBLEM'] });
  await service.receipt(' F1 ');
  expect(bodyOf('/receipt')).toMatchObject({ feedbackId: 'F1' });
});
