import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { directRoutes } from '#core/base';
import { parseBehaviorEvent } from './behavior-event.ts';
import { audioEncodingForFile, riskFileKind } from './file-kind.ts';
import type { FileToCheck } from './request-bodies.ts';
import { SafetyClient } from './safety-client.ts';

interface Received {
  headers: Record<string, unknown>;
  body: Record<string, unknown>;
}

let received: Received[];
let lines: string[];
let errors: string[];
/** The response body. Undefined makes the server hang. */
let responseBody: string | undefined;
let status: number;
let client: SafetyClient;

const server = createServer(async (request, response) => {
  received.push({ headers: request.headers, body: (await json(request)) as Received['body'] });
  if (responseBody !== undefined) response.writeHead(status).end(responseBody);
});

beforeAll(async () => {
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/moderate`;
  const log = (line: string) => void lines.push(line);
  client = new SafetyClient({
    account: {
      ensure: async () => 'secret-credential',
      invalidate: async () => undefined,
      getUid: () => 'u1',
      getDeviceId: async () => 'd1',
    },
    routes: directRoutes,
    log: { info: log, warn: log, error: (line) => void errors.push(line), writeAudit() {} },
    appVersion: '1.2.3',
    url: () => url,
  });
});
afterAll(() => server.close().closeAllConnections());
beforeEach(() => {
  [received, lines, errors, status] = [[], [], [], 200];
});

const call = { requestId: 'req-1', timeoutMs: 2_000, sessionId: 'c1', interactionId: 'run-1' };
const question = { questionText: '我的秘密问题', textStatus: 'complete' as const, sessionId: 'c1', seqNo: 1 };

test('sends a question with the user identity and never logs its text', async () => {
  responseBody = '{"retCode":"0","data":{"securityResult":"REJECT","remind":" 换个话题 ","labels":["a","b"]}}';
  expect(await client.moderateText(question, call)).toMatchObject({ securityResult: 'REJECT', remind: '换个话题' });
  const [{ headers, body }] = received as [Received];
  expect(headers).toMatchObject({
    businesscredential: 'secret-credential',
    'x-uid': 'u1',
    'x-device-id': 'd1',
    'x-quov-trace-id': 'run-1',
    'x-request-id': 'req-1',
    'x-skill-id': 'moderation-text',
    appversion: '1.2.3',
  });
  expect(body).toMatchObject({ sessionID: 'c1', seqNo: 1, questionText: '我的秘密问题', textSource: 'question' });
  expect(JSON.parse(String(body.extra))).toMatchObject({ userId: 'u1', deviceId: 'd1', isKidsMode: false });
  expect(lines.join('\n')).toContain('result=REJECT via=api duration=');
  expect(lines.join('\n')).not.toContain('秘密');
});

test.each<[string, number, string, string | RegExp]>([
  ['an empty response accepts', 200, ' ', 'ACCEPT'],
  ['the code may be a number', 200, '{"retCode":0,"data":{"securityResult":"REJECT"}}', 'REJECT'],
  ['a non-zero code throws', 200, '{"retCode":"7","retMsg":"忙"}', '风控接口返回 retCode=7 retMsg=忙'],
  ['an HTTP failure fails', 503, 'down', /HTTP 503/],
  ['no JSON fails', 200, '<html>', '风控接口返回了非法 JSON'],
])('text moderation: %s', async (_case, httpStatus, text, outcome) => {
  [status, responseBody] = [httpStatus, text];
  const judged = client.moderateText(question, call);
  if (outcome === 'ACCEPT' || outcome === 'REJECT') {
    expect((await judged).securityResult ?? 'ACCEPT').toBe(outcome);
  } else {
    await expect(judged).rejects.toThrow(outcome);
  }
});

test('reports once that every check of a kind fails, and why', async () => {
  const image = { kind: 'image' as const, name: 'a.png', url: 'https://files/1', source: 'user' };
  const failBoth = async () => {
    responseBody = '{"retCode":"1403","retMsg":"unknown skill"}';
    await expect(client.moderateFile(image, call)).rejects.toThrow('1403');
    responseBody = '{"retCode":"0"}';
    await client.moderateText(question, call);
  };
  await failBoth();
  await failBoth();
  expect(errors).toEqual([]);
  await failBoth();
  await failBoth();
  expect(errors).toEqual([expect.stringMatching(/moderation-image.*retCode=1403 retMsg=unknown skill/)]);
});

test('times out when the service never responds', async () => {
  responseBody = undefined;
  await expect(client.moderateText(question, { ...call, timeoutMs: 50 })).rejects.toThrow('风控接口请求超时');
});

const accepted = { securityResult: 'ACCEPT' };
const rejected = { securityResult: 'REJECT' };

test.each<[FileToCheck['kind'], object, boolean]>([
  ['image', { result: [accepted, rejected] }, true],
  ['image', { result: [{}], ...rejected }, true],
  ['video', { resultCode: 1, ...rejected }, false],
  ['video', { resultCode: '0', result: [rejected] }, true],
  ['video', { resultCode: null, ...rejected }, true],
  ['file', { result: [rejected] }, false],
  ['file', rejected, true],
])('for a file of kind %s, %j means rejected: %s', async (kind, data, isRejected) => {
  responseBody = JSON.stringify({ retCode: '0', data });
  const file = { kind, name: `${'长'.repeat(200)}.x`, url: 'https://files/1', source: 'user' };
  expect((await client.moderateFile(file, call)).rejected).toBe(isRejected);
  expect(JSON.stringify(received.at(-1)!.body)).toContain('https://files/1');
  expect(/长+/.exec(JSON.stringify(received.at(-1)!.body))![0]).toHaveLength(kind === 'file' ? 64 : 128);
});

test('detects the file kind and audio encoding', async () => {
  expect([riskFileKind('photo.png', ' Video/MP4 '), riskFileKind('clip.M4A'), riskFileKind('index.ts')]).toEqual([
    'video',
    'audio',
    'file',
  ]);
  expect([audioEncodingForFile('clip.M4A'), audioEncodingForFile('v.ogg', 'audio/ogg')]).toEqual(['aac', null]);
  const voice = { kind: 'audio' as const, name: 'v.ogg', url: 'https://files/1', source: 'user' };
  await expect(client.moderateFile(voice, call)).rejects.toThrow('不支持的音频编码');
  expect(received).toEqual([]);
});

test.each([
  ['{"retCode":0,"data":{"securityResult":"REJECT"}}', 'REJECT'],
  ['{"retCode":"0","data":{"securityResult":"CLARIFY"}}', 'ACCEPT'],
  ['{"data":{"securityResult":"ACCEPT"}}', undefined],
  ['{"retCode":"0","data":[]}', undefined],
])('behavior response %s means %s', async (text, result) => {
  responseBody = text;
  const event = parseBehaviorEvent({
    version: 1,
    eventId: 'e1',
    mode: 'authorize',
    stage: 'tool.before',
    sessionId: 'c1',
    tool: { id: 't1', name: `${'n'.repeat(300)}` },
  });
  const judged = client.moderateBehavior(event, call, async () => ({}));
  if (result) expect((await judged).securityResult).toBe(result);
  else await expect(judged).rejects.toThrow('Invalid behavior moderation response');
  expect(lines[0]).toContain(`source=toolInput req=e1 mode=authorize tool="${'n'.repeat(256)}…"`);
});
