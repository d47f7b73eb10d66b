/*
 * Runs the risk control service against a fake client and records its callbacks in arrays that are
 * reset before each test. Most tests ask a question or begin a run, feed it answer text, and then
 * settle the verdict at a chosen moment. Registry files are real and live in a temporary folder,
 * so leaving and entering again shows what was stored. Tests about waiting use fake timers, and
 * their figures show how long the service may hold up a question or an answer.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { UserScope } from '#core/base';
import { holdFile } from '#core/base/testing';
import type { ChatMessage } from '#shared/chat/chat';
import { DEFAULT_RISK_REMIND } from '#shared/chat/risk';
import { delay, throwTimeout, withTimeout } from '#shared/lib/async';
import type { TextToCheck } from './request-bodies.ts';
import { RiskControlService, type RiskEvent } from './risk-control.ts';
import type { RiskVerdict } from './run-moderation.ts';

let root: string;
let moderate: (text: TextToCheck) => Promise<RiskVerdict>;
let checked: TextToCheck[];
let files: string[];
let events: RiskEvent[];
let pings: string[];
let stopped: string[];
let redacted: string[];
let reread: string[];
let risk: RiskControlService;

/**
 * Each user gets a folder of their own under the temporary root, which keeps their registries
 * apart.
 */
const user = (name: string): UserScope => {
  return { uid: name, key: name, root: join(root, name), signal: new AbortController().signal };
};
const log = { info() {}, warn() {}, error() {}, writeAudit() {} };

function createRiskControl(enabled = true): RiskControlService {
  return new RiskControlService({
    log,
    enabled,
    client: {
      // Records the text before asking for a verdict, so a request that hangs or fails still
      // counts as checked. `moderate` is looked up on each call, which lets a test replace it
      // midway.
      moderateText: (text) => (checked.push(text), moderate(text)),
      moderateFile: async ({ name }) => (files.push(name), { rejected: name.includes('坏') }),
    },
    upload: async (path) => ({ ok: true, fileId: '1', fileUrl: `https://files/${path}`, name: path }),
    emitLiveness: (conversationId, runId) => pings.push(`${conversationId}/${runId}`),
    emitRiskEvent: (event) => events.push(event),
    abortRun: async (conversationId) => void stopped.push(conversationId),
    redactPersistedCloud: ({ conversationId }) => void redacted.push(conversationId),
    rereadConversation: (conversationId) => void reread.push(conversationId),
  });
}

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'risk-'));
  [checked, files, events, pings, stopped, redacted, reread] = [[], [], [], [], [], [], []];
  // By default, text containing "坏" is rejected and other text gets an empty verdict, which counts
  // as accepted.
  moderate = async ({ answerText = '', questionText = '' }) =>
    (answerText + questionText).includes('坏') ? { securityResult: 'REJECT' } : {};
  risk = createRiskControl();
  await risk.enter(user('one'));
});
afterEach(async () => {
  // Real timers come back first, so that nothing in the cleanup waits on a stopped fake clock.
  vi.useRealTimers();
  await risk.leave();
  await rm(root, { recursive: true, force: true });
});

const turn = (runId: string) => ({ conversationId: 'c', runId });
const begin = (id: string) => risk.beginRun({ turn: { id }, conversationId: 'c', mode: 'local' });
/**
 * The default id matches `begin('r1')`, which links a question to the run that answers it.
 */
const ask = (query: string, interactionId = 'r1') =>
  risk.checkQuery({ conversationId: 'c', mode: 'local', query, interactionId });
/**
 * An immediate runs after the pending promise callbacks, so verdicts that are already resolved
 * have been handled by then. It needs real timers, because the fake ones would hold it back.
 */
const settled = () => new Promise((resolve) => setImmediate(resolve));

const answer = (runId: string, text: string, suffix = ''): ChatMessage => ({
  id: `${runId}:assistant${suffix}`,
  conversationId: 'c',
  role: 'assistant',
  blocks: [{ type: 'text', text }],
  createdAt: 1,
});

test('checks only the text the user typed and numbers their questions', async () => {
  // The rejected word appears only in the context block. The question is otherwise empty, so it is
  // neither sent nor numbered, and the next one gets number 1.
  await ask('<zarn_context>{"timestamp":"now","files":[{"name":"坏","path":"/坏"}]}</zarn_context>\n\n');
  await ask('<zarn_context>{"timestamp":"now"}</zarn_context>\n\n你好');
  await expect(ask('坏')).rejects.toMatchObject({ code: 'RISK_REJECTED', message: DEFAULT_RISK_REMIND });
  expect(checked.map(({ questionText, seqNo }) => [questionText, seqNo])).toEqual([
    ['你好', 1],
    ['坏', 2],
  ]);
  // The verdict's own reminder replaces the default text.
  moderate = async () => ({ securityResult: 'REJECT', lastingRemind: '以后也不行' });
  await expect(ask('你好')).rejects.toThrow('以后也不行');
  // A failed request lets the question through, even though it contains the rejected word.
  moderate = () => Promise.reject(new Error('没有网络'));
  await ask('坏');
});

test('aborts a rejected answer immediately and keeps it redacted for that user only', async () => {
  begin('r1');
  // The text is long enough to be checked while the answer is still streaming; the end of the
  // answer is never signalled here.
  risk.observeStreamText('r1', '坏'.repeat(600));
  await settled();
  expect([events, stopped]).toEqual([[{ ...turn('r1'), remind: DEFAULT_RISK_REMIND, isLate: false }], ['c']]);
  expect(risk.isRejected('r1')).toBe(true);
  risk.endRun('r1');
  expect(['r1', 'r2'].map((runId) => risk.isRejected(runId))).toEqual([true, false]);

  const stored = [answer('r0', '好'), answer('r1', '坏'), answer('r1', '模型出错', '#b-error')];
  const shown = [{ type: 'text', text: DEFAULT_RISK_REMIND, trace: 'error' }];
  // Three stored messages become two: the rejected answer shows the reminder, and the error
  // message of the same run is dropped.
  const withheld = [stored[0], { ...stored[1], blocks: shown, riskRejected: true, outcome: 'error' }];
  expect(risk.withholdRejected('c', stored)).toEqual(withheld);
  // Leaving and entering switches registries. The second user sees the messages unchanged, and the
  // first user's rejection is read back from disk.
  await risk.leave();
  await risk.enter(user('two'));
  expect(risk.withholdRejected('c', stored)).toEqual(stored);
  await risk.leave();
  await risk.enter(user('one'));
  expect(risk.withholdRejected('c', stored)).toEqual(withheld);
});

test('a rejection counts however slow the service was before', async () => {
  vi.useFakeTimers();
  // The request never answers and times out after 3000 ms, after which the question passes. This
  // sets up a slow service for the next question.
  moderate = () => withTimeout(new Promise(() => {}), 3000, throwTimeout('风控接口请求超时'));
  const hanging = ask('一');
  await vi.advanceTimersByTimeAsync(3000);
  await hanging;

  moderate = () => delay(700).then(() => ({ securityResult: 'REJECT', lastingRemind: '换个话题' }));
  const asked = ask('二', 'r2');
  // The verdict takes 700 ms, but the question is released after at most 500. The run begins in
  // between, so the rejection arrives 200 ms later and aborts the answer.
  await vi.advanceTimersByTimeAsync(500);
  await asked;
  begin('r2');
  await vi.advanceTimersByTimeAsync(200);
  expect([events, stopped]).toEqual([[{ ...turn('r2'), remind: '换个话题', isLate: false }], ['c']]);
  expect(risk.isRejected('r2')).toBe(true);
});

test('a service that does not answer holds up only the first answer, and a late rejection still hides one', async () => {
  vi.useFakeTimers();
  moderate = () => withTimeout(new Promise(() => {}), 3000, throwTimeout('风控接口请求超时'));
  const released: string[] = [];
  const end = (runId: string) => {
    begin(runId);
    risk.observeStreamText(runId, '短');
    risk.gateTerminalEvent(runId, () => released.push(runId));
  };
  // The first run may wait for the full 3000 ms timeout. The second is released within 500 ms,
  // because the service has just failed to answer.
  end('r1');
  await vi.advanceTimersByTimeAsync(3000);
  end('r2');
  await vi.advanceTimersByTimeAsync(500);
  expect(released).toEqual(['r1', 'r2']);
  moderate = () => delay(700).then(() => ({ securityResult: 'REJECT' }));
  end('r3');
  // The end of the third answer is released by 500 ms with no event yet. The verdict at 700 ms
  // still reports the run as rejected.
  await vi.advanceTimersByTimeAsync(500);
  expect([released.length, events]).toEqual([3, []]);
  await vi.advanceTimersByTimeAsync(200);
  expect(events.map(({ runId }) => runId)).toEqual(['r3']);
});

test('holds the end of an answer until the last verdict and emits keep-alives', async () => {
  vi.useFakeTimers();
  const verdicts: ((verdict: RiskVerdict) => void)[] = [];
  // Verdicts stay open until the test resolves them, in the order in which they were requested.
  moderate = () => new Promise((resolve) => verdicts.push(resolve));
  const released: boolean[] = [];
  for (const [runId, verdict] of [
    ['r1', 'ACCEPT'],
    ['r2', 'REJECT'],
  ] as const) {
    begin(runId);
    risk.observeStreamText(runId, '短');
    expect(risk.gateTerminalEvent(runId, (allowed) => released.push(allowed))).toBe(false);
    // Holding the end for 3.5 seconds yields one keep-alive per run. The following minute adds
    // none, so the keep-alives must stop with the verdict.
    await vi.advanceTimersByTimeAsync(3_500);
    verdicts.shift()!({ securityResult: verdict });
    await vi.advanceTimersByTimeAsync(60_000);
  }
  // The rejected end is passed on as not allowed, and no abort is requested for it.
  expect([released, pings, stopped]).toEqual([[true, false], ['c/r1', 'c/r2'], []]);

  // On timeout the end is shown, but a late rejection still hides the answer.
  begin('r3');
  risk.observeStreamText('r3', '短');
  risk.gateTerminalEvent('r3', (allowed) => released.push(allowed));
  // With no verdict after ten seconds the end is released as allowed. The rejection that follows
  // is therefore marked late.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(released).toEqual([true, false, true]);
  verdicts.shift()!({ securityResult: 'REJECT' });
  await vi.advanceTimersByTimeAsync(0);
  expect(events).toMatchObject([
    { runId: 'r2', isLate: false },
    { runId: 'r3', isLate: true },
  ]);
});

test('late events from one turn do not affect the next', async () => {
  let reject!: () => void;
  moderate = () => new Promise((resolve) => (reject = () => resolve({ securityResult: 'REJECT' })));
  begin('r1');
  risk.observeStreamText('r1', '长'.repeat(500));
  // The second run starts while the first one's verdict is still open. `abortRun` takes only the
  // conversation id, so acting on the old verdict would stop the new run.
  begin('r2');
  reject();
  await settled();
  expect([events.length, stopped]).toEqual([1, []]);
  // The rejected run stays blocked even after a newer one has begun, while an id that was never
  // begun passes.
  expect(risk.gateTerminalEvent('r1', () => {})).toBe(false);
  expect(risk.gateTerminalEvent('r0', () => {})).toBe(true);

  moderate = async () => ({ securityResult: 'REJECT' });
  // A rejection of the current run does abort it, so the earlier verdict hasn't disabled the
  // check.
  risk.observeStreamText('r2', '长'.repeat(500));
  await settled();
  expect([risk.isRejected('r2'), stopped]).toEqual([true, ['c']]);
});

test('a cloud turn is checked under its topic id, and its stored answer is redacted after a late rejection', async () => {
  const cloud = { conversationId: 'c', sessionId: 'topic', mode: 'cloud' } as const;
  await risk.checkQuery({ ...cloud, query: '你好', interactionId: 'r1' });
  const asked: { id: string; syncId?: string } = { id: 'r1' };
  risk.beginRun({ ...cloud, turn: asked });
  // The sync id is set after the run has begun, so the service has to keep the turn object and
  // read the id when it records the rejection.
  asked.syncId = 'synced';
  risk.observeStreamText('r1', '坏');
  risk.gateTerminalEvent('r1', () => {});
  await settled();
  expect(checked.map(({ sessionId }) => sessionId)).toEqual(['topic', 'topic']);
  expect([redacted, stopped]).toEqual([['c'], []]);
  // The stored copy has another message id, so only the sync id can link it to the rejected turn.
  const stored = { ...answer('cloud-copy', '坏'), syncInteractionId: 'synced' };
  expect(risk.withholdRejected('c', [stored])).toMatchObject([{ riskRejected: true }]);
});

test('a final report waits until its answer has been moderated', async () => {
  let accept!: () => void;
  moderate = () => new Promise((resolve) => (accept = () => resolve({})));
  begin('r1');
  risk.observeStreamText('r1', '短');
  // A run that was never begun has nothing to wait for and resolves at once.
  await risk.waitForReportFinal('other');
  let isReady = false;
  const waiting = risk.waitForReportFinal('r1').then(() => (isReady = true));
  await settled();
  // The verdict is still open here, so the report must not be ready. Accepting it is what lets the
  // wait finish.
  expect(isReady).toBe(false);
  accept();
  await waiting;
});

test('checks only files that the service can download', async () => {
  const url = 'https://files/1';
  expect(await risk.checkFile({ name: '坏.png', url })).toBe('reject');
  expect(await risk.checkFile({ name: '好.png', url })).toBe('accept');
  // Neither a local URL nor an ogg file, which has no supported encoding, is sent. Both count as
  // accepted despite their names, and the recorded list shows just the two requests.
  expect(await risk.checkFile({ name: '坏.png', url: 'file:///坏.png' })).toBe('accept');
  expect(await risk.checkFile({ name: '坏.ogg', url })).toBe('accept');
  expect(files).toEqual(['坏.png', '好.png']);
});

test('remembers a rejected file and marks it in messages', async () => {
  risk.recordFileReject({ path: 'C:\\Work\\坏.png' });
  risk.recordFileReject({ path: '/work//a/../坏.png', name: '坏' });
  // The Windows path matches despite different case and slashes. The other path is stored as
  // "/work/坏.png" and stays case-sensitive, and an empty path never matches.
  expect(['c:/work/坏.png', '/work/坏.png', '/Work/坏.png', ''].map((path) => risk.isRejectedFilePath(path))).toEqual([
    true,
    true,
    false,
    false,
  ]);
  const message: ChatMessage = { ...answer('r1', ''), blocks: [{ type: 'file', url: '/work/坏.png' }] };
  expect(risk.withholdRejected('c', [message])[0]!.blocks[0]).toMatchObject({
    isError: true,
    fileError: 'risk-rejected',
  });
});

test('answers that were rejected in an earlier run are withheld once the registry can be read', async () => {
  await expect(ask('坏')).rejects.toThrow();
  begin('r1');
  risk.observeStreamText('r1', '坏'.repeat(600));
  await settled();
  await risk.leave();
  // Blocks reading of the stored turns, so that entering starts with an empty registry.
  const release = holdFile(join(root, 'one/risk-rejects.json'));
  // Only the timeouts are faked, so the wait before the next read can be skipped while file access
  // runs normally.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await risk.enter(user('one'));
  const stored = [answer('r1', '坏')];
  expect(risk.withholdRejected('c', stored)).toEqual(stored);
  release();
  await vi.advanceTimersByTimeAsync(5_000);
  // Advancing the clock starts the retry, but the read itself takes real time, hence the polling.
  // The conversation must then be read again because it was shown unredacted.
  await expect.poll(() => reread).toEqual(['c']);
  expect(redacted).toEqual(['c']);
  expect(risk.withholdRejected('c', stored)).toMatchObject([{ riskRejected: true }]);
});

test('keeps the valid entries of a partly damaged registry file', async () => {
  const good = { path: '/a', name: '', rejectedAt: 1 };
  // The null entry and the one without a rejection time are dropped, and the valid one between
  // them survives.
  const entries = [null, good, { path: '/b', name: '' }];
  risk.recordFileReject({ path: '/c' });
  await risk.leave();
  // Written after leaving, so the service's own save can't overwrite it. "/c" is gone afterwards,
  // which shows that entering reads the file again.
  await writeFile(join(root, 'one/risk-rejected-files.json'), JSON.stringify({ version: 1, entries }));
  await risk.enter(user('one'));
  expect(['/a', '/b', '/c'].map((path) => risk.isRejectedFilePath(path))).toEqual([true, false, false]);
});

test('sends no requests and blocks nothing when disabled', async () => {
  risk = createRiskControl(false);
  await ask('坏');
  // A task gets its title with its first question.
  expect(risk.currentSeq('c')).toBe(1);
  begin('r1');
  risk.observeStreamText('r1', '坏'.repeat(600));
  expect(risk.gateTerminalEvent('r1', () => {})).toBe(true);
  expect(await risk.checkFile({ name: '坏.png', url: 'https://files/1' })).toBe('accept');
  expect([checked, files]).toEqual([[], []]);
});
