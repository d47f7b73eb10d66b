/*
 * Tests the local HTTP servers that skills call, with the tokens and addresses of a skill's
 * environment. Requests go through `call`, or through `callUntil` where a refusal may be
 * temporary, and the results are checked against what the development cloud and the fake control
 * host recorded. The tests share one computer, so recorded events add up from test to test and the
 * order matters, above all for the control host, where the last test closes the app.
 */
import { createHash, randomBytes } from 'node:crypto';
import { beforeAll, describe, expect, test } from 'vitest';
import type { ZarnApi } from '#shared/bridge/contract';
import { createPlatform } from '#shell';
import { computer, control, page, setUpJourney } from '../support/journey.ts';
import { skillEnvironment } from './skill-client.ts';

declare const zarn: ZarnApi;

const SKILL = 'pelvodevu-computer-use-win';
const SLOW = { timeout: 30_000, interval: 200 };

let env: Record<string, string>;

setUpJourney();
beforeAll(async () => {
  env = await skillEnvironment();
}, 120_000);

/**
 * The first part of the path selects the server: `/theme/upload` gives `THEME`, so
 * `ZARN_THEME_API_BASE` is used if set and the dock's address otherwise. A call without a body is
 * a GET. Strings are sent unchanged, which allows malformed JSON, and a `Buffer` is tested for
 * first because it is an object too. `headers` comes last, so a test can replace the
 * authorization.
 */
async function call(path: string, body?: object | string, headers: Record<string, string> = {}) {
  const server = path.split('/')[1]!.toUpperCase();
  const token = server === 'DESKTOP' ? env.ZARN_DESKTOP_TOKEN : env.ZARN_SKILL_TOKEN;
  const base = env[`ZARN_${server}_API_BASE`] ?? env.ZARN_DOCK_API_BASE;
  const response = await fetch(base + path, {
    method: body === undefined ? 'GET' : 'POST',
    headers: { authorization: `Bearer ${token}`, 'x-zarn-conversation': 'task', ...headers },
    body: body instanceof Buffer ? new Uint8Array(body) : typeof body === 'object' ? JSON.stringify(body) : body,
  });
  return { status: response.status, body: (await response.json()) as Record<string, unknown> };
}

/** Repeats a request that the rate limit or a starting host turns away. */
async function callUntil(status: number, ...args: Parameters<typeof call>) {
  // Each attempt sends the request again, every 200 ms for up to 30 seconds, so use it only for
  // requests that may be repeated. The body returned is that of the attempt with the wanted
  // status.
  let reply!: Awaited<ReturnType<typeof call>>;
  await expect.poll(async () => (reply = await call(...args)).status, SLOW).toBe(status);
  return reply.body;
}

test.each([
  ['/dock/execute', 413],
  ['/browser/state', 413],
  ['/drive/list', 413],
  ['/desktop/client-token', 400],
  ['/theme/deploy', 413],
])('%s refuses a wrong token, an oversized body and malformed JSON', async (path, oversized) => {
  // The wrong token is a real one that belongs to the other kind of server, so this also shows
  // that the tokens are not interchangeable.
  const other = path.startsWith('/desktop') ? env.ZARN_SKILL_TOKEN : env.ZARN_DESKTOP_TOKEN;
  for (const authorization of ['', `Bearer ${other}`]) await callUntil(401, path, {}, { authorization });
  const large = await callUntil(oversized, path, { text: 'x'.repeat(2_000_000) });
  expect(large).toMatchObject({ error: { message: expect.stringContaining('请求体超') } });
  expect(await callUntil(400, path, '{"a":')).toMatchObject({ error: { message: '请求体不是合法 JSON' } });
});

describe('themes', () => {
  test('an upload reaches the gateway after one refreshed token, and is deployed to a bound device', async () => {
    // The upload is one body: the JSON request, then the bytes of the file. The length header
    // marks the border and counts bytes, not characters: this request has 18 characters but 22
    // bytes, as each of the two Chinese characters takes three.
    const req = Buffer.from(JSON.stringify({ themeName: '秋日' }));
    const file = randomBytes(3_000_000);
    control.themes.nextFaults.push('token-code');
    const uploaded = await call('/theme/upload', Buffer.concat([req, file]), {
      'x-zarn-req-length': String(req.length),
      'x-zarn-file-name': encodeURIComponent('../秋日 "1".zip'),
    });
    const sha256 = createHash('sha256').update(file).digest('hex');
    // The folder part, the space and the quotes are gone from the file name, and the hash shows
    // that the file was split off at the right byte.
    expect(control.themes.uploads).toMatchObject([{ req: { themeName: '秋日' }, fileName: '秋日1.zip', sha256 }]);
    // Two different tokens: the one that the injected fault turned down and its replacement.
    expect(new Set(control.themes.tokens).size).toBe(2);
    const { themeId } = control.themes.uploads[0]!;
    expect(uploaded).toMatchObject({ status: 200, body: { ok: true, data: { themeId } } });

    const { devices } = (await call('/theme/devices', {})).body;
    expect(devices).toMatchObject([{ forbidden: false }, { forbidden: false }, { odid: 'odid-old', forbidden: true }]);
    // An unknown prefix gets neither the request nor the token.
    await call('/theme/deploy', { themeId, odid: 'odid-phone' }, { 'x-zarn-theme-prefix': 'http://127.0.0.1:9' });
    // `toMatchObject` also compares the length of an array, so exactly one deployment may have
    // been recorded.
    expect(control.themes.deployments).toMatchObject([{ themeId, odid: 'odid-phone' }]);
    expect(await computer.log()).not.toContain(control.themes.tokens[1]);
  });

  test.each([
    [[401, 403], 'AT_INVALID', '登录态 AT 被主题接口拒绝'],
    [[500], 'UPSTREAM_REJECTED', '（HTTP 500）：internal error'],
    [['html-502'], 'UPSTREAM_REJECTED', '/ VPN）：<html> <h1>502'],
    [['not-object'], 'UPSTREAM_ERROR', '响应不是 JSON 对象：[]'],
    [['oversized'], 'UPSTREAM_ERROR', '响应超过 8MB 上限'],
  ] as const)('the gateway fault %j is reported as %s', async (faults, code, message) => {
    // The faults queue up in the shared cloud, so a case must use up its own or they would hit the
    // next one. The first case needs two refusals, as a single token fault is overcome by a
    // refresh.
    control.themes.nextFaults.push(...faults);
    const { error } = (await call('/theme/status', {})).body;
    expect(error).toEqual({ code, message: expect.stringContaining(message) });
  });
});

describe('the desktop-control host', () => {
  const host = () => computer.development.controlHost;
  const isReady = async () => (await call('/desktop/health')).body.ready;
  // Asks the operating system from the test's own process, so it still works after the app has
  // exited.
  const isAlive = (pid: unknown) => createPlatform().isAlive(Number(pid));
  const mint = () => callUntil(200, '/desktop/client-token', {});

  test('starts with its skill, is restarted after a kill, and issues tokens', async () => {
    expect(await isReady()).toBe(false);
    // The function runs in the window and can't see this file's constants, so the slug is passed
    // as an argument.
    await page.evaluate(async (wanted) => {
      const { columns } = await zarn.skills.queryMarketPage([]);
      const skill = columns.flatMap(({ contents }) => contents).find(({ slug }) => slug === wanted)!;
      await zarn.skills.installMarketSkill({ ...skill, packUrl: skill.packUrl! });
    }, SKILL);
    const first = await mint();
    expect(host().events('mint')).toMatchObject([{ token: first.token, pid: first.hostPid }]);
    // The second request gets the same token and adds no `mint` event, which the index 1 below
    // relies on.
    expect(await mint()).toEqual(first);

    // SIGKILL leaves the host no chance to stop its session, so the only `session-stop` event
    // expected below comes from the explicit stop.
    process.kill(Number(first.hostPid), 'SIGKILL');
    await expect.poll(() => host().events('listening'), SLOW).toHaveLength(2);
    // The token is requested before the events are read. Event 0 is from the killed host, so event
    // 1 must be from its successor.
    expect((await mint()).token).toBe(host().events('mint')[1]?.token);
    await callUntil(200, '/desktop/stop', {});
    await expect.poll(() => host().events('session-stop'), SLOW).toHaveLength(1);
  }, 90_000);

  // Continues from the test above, which installed the skill and left one `session-stop` event.
  // Switching off makes it two, and quitting makes it three.
  test('stops its session and ends when the skill is switched off, and when the app quits', async () => {
    const setEnabled = (enabled: boolean) =>
      page.evaluate(([id, on]) => zarn.skills.setEnabled(id, on), [SKILL, enabled] as const);
    const second = await mint();
    await setEnabled(false);
    // Wait for the process to end before counting, since the host may record the stop at any
    // moment until then.
    await expect.poll(() => isAlive(second.hostPid), SLOW).toBe(false);
    expect([await isReady(), host().events('session-stop').length]).toEqual([false, 2]);

    await setEnabled(true);
    const third = await mint();
    await computer.closeWindow(page);
    // `closeWindow` waits only for the app's main process, so the host may end a little later.
    await expect.poll(() => isAlive(third.hostPid), SLOW).toBe(false);
    expect(host().events('session-stop')).toHaveLength(3);
  }, 90_000);
});
