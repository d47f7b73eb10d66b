/*
 * Runs the billing service against the development cloud with a signed-in test account, and checks
 * what turns report, what they cost and how open turns survive a crash or a change of account.
 * Tests steer the cloud through `fixture.cloud.control`, which sets points, failures and delays.
 * They then compare the reports the cloud received, the file of open turns and the messages pushed
 * by the account. Each test begins signed in and entered as the first account.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { holdFile } from '#core/base/testing';
import { ACCOUNTS } from '../../../../dev/cloud/accounts.ts';
import { BILLING_PATHS } from '../../../../dev/cloud/billing.ts';
import { type TestAccount, readLogs, setUpCloud, browserUser } from '../testing/account.ts';
import type { BillingService } from './billing-service.ts';

const fixture = setUpCloud();
let account: TestAccount;
let billing: BillingService;
/**
 * Aborted by a test to act as the account being left.
 */
let leaving: AbortController;

beforeEach(async () => {
  // The cloud outlives a single test, so points, reports, failures and delays set by the previous
  // one must be undone.
  Object.assign(fixture.cloud.control, { points: 100, isMember: false, taskReports: [], failNext: {}, delays: {} });
  account = fixture.open(browserUser(['sign-in'], ['sign-in']));
  billing = account.billing;
  await account.handlers.startLogin();
  await enter();
});

/**
 * A second call in a test acts as a restart or a change of account: the folder stays the same, so
 * the service meets the file of open turns left there.
 */
async function enter(uid: string = ACCOUNTS[0].uid) {
  leaving = new AbortController();
  await billing.enter({ uid, key: 'k', root: fixture.dataDir, signal: leaving.signal });
}

const inflightFile = () => join(fixture.dataDir, 'billing-inflight.json');
/**
 * Reads the file and not the service, since the file is what the next start finds. Tests poll it,
 * as it may be written after the call has returned.
 */
const openInFile = async () => {
  const stored = JSON.parse(await readFile(inflightFile(), 'utf8')) as { interactions: { interactionId: string }[] };
  return stored.interactions.map(({ interactionId }) => interactionId);
};
/**
 * Start reports show as a bare "NEW", because they carry no interaction id and the trailing space
 * is trimmed. End reports read like "FINISH i1".
 */
const reported = () =>
  fixture.cloud.control.taskReports.map(({ status, interactionId = '' }) => `${status} ${interactionId}`.trim());
const costs = () =>
  account.pushes.filter(({ channel }) => channel === 'billing.roundCost').map(({ payload }) => payload);

test('reports the start and end of a turn once under one trace id, and emits its cost', async () => {
  // The context block before the question must not reach the report, which is expected to hold
  // only the last line.
  const query = '<zarn_context>{"timestamp":"now"}</zarn_context>\n\n总结';
  await billing.startInteraction('c', query, { interactionId: 'i1' });
  await expect.poll(openInFile).toEqual(['i1']);
  const end = () => billing.endInteraction('c', 'FINISH', 'i1', 'i1-synced');
  // Two ends at the same time must give one report and one cost.
  await Promise.all([end(), end()]);
  const [begin, ending, ...more] = fixture.cloud.control.taskReports;
  expect(begin).toMatchObject({ status: 'NEW', query: '总结', requestFrom: 'pelvoDevu' });
  expect(ending).toMatchObject({ status: 'FINISH', sessionId: 'c', interactionId: 'i1', traceId: begin!.traceId });
  expect(more).toEqual([]);
  expect(costs()).toMatchObject([{ interactionId: 'i1', consumedPoints: 6, syncInteractionId: 'i1-synced' }]);
  await expect.poll(openInFile).toEqual([]);
});

test('rejects a turn without balance and leaves nothing open', async () => {
  fixture.cloud.control.points = 0;
  await expect(billing.startInteraction('c', '总结')).rejects.toMatchObject({
    code: 'INSUFFICIENT_BALANCE',
    data: { availableBalance: 0 },
  });
  // The refused turn must not count as active, or it would look like one that still has to end.
  expect(billing.activeCount).toBe(0);
});

test('lets a turn run when the start report fails, and still reports its end', async () => {
  // Fails only the next request to this path. A 503 is not tried again here, so the count stays 1
  // and the cloud records no "NEW".
  fixture.cloud.control.failNext[BILLING_PATHS.taskStatus] = 503;
  await billing.startInteraction('c', '总结', { interactionId: 'i1' });
  expect(fixture.cloud.control.requests[BILLING_PATHS.taskStatus]).toBe(1);
  await billing.endInteraction('c', 'FAILED', 'i1');
  expect(reported()).toEqual(['FAILED i1']);
});

test('a turn that fails for want of points updates the balance', async () => {
  await billing.startInteraction('c', '总结', { interactionId: 'i1' });
  await billing.refresh();
  expect(billing.getSnapshot().points).toBe(100);
  // The balance read before is still 100, so the 0 seen below can only come from a new query that
  // the failed end sets off. That query runs in the background, hence the wait.
  fixture.cloud.control.points = 0;
  await billing.endInteraction('c', 'FAILED', 'i1');
  await vi.waitFor(() => expect(billing.getSnapshot().points).toBe(0));
});

test('a turn does not wait long for a credential that the cloud is slow to issue', async () => {
  // This promise never settles, so the start can only return by giving up its wait.
  vi.spyOn(account.locker, 'ensure').mockReturnValue(new Promise(() => {}));
  // Only these two functions are faked; promises and file access go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const started = billing.startInteraction('c', '总结', { interactionId: 'i1' });
  await vi.advanceTimersByTimeAsync(10_000);
  await expect(started).resolves.toEqual({ interactionId: 'i1' });
  // The turn is recorded as open although its start was never confirmed.
  await expect.poll(openInFile).toEqual(['i1']);
});

test('a refusal that arrives after the wait for a slow service stops the turn', async () => {
  const { control } = fixture.cloud;
  // The first turn never gets an answer and returns once its wait runs out, which marks the
  // service as slow for the second.
  control.delays[BILLING_PATHS.taskStatus] = new Promise(() => {});
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const hanging = billing.startInteraction('c', '总结', { interactionId: 'i1' });
  await vi.advanceTimersByTimeAsync(10_000);
  await hanging;
  vi.useRealTimers();

  control.points = 0;
  control.delays[BILLING_PATHS.taskStatus] = 900;
  await billing.startInteraction('c', '总结', { interactionId: 'i2' });
  // Still empty here: the start returned without waiting for the delayed answer. The refusal then
  // arrives through `refused`, not as a rejection.
  expect(account.refused).toEqual([]);
  await expect.poll(() => account.refused).toEqual(['i2 INSUFFICIENT_BALANCE']);
  await billing.endInteraction('c', 'FAILED', 'i2');
  // A refused turn has nothing to close, so ending it sends no report.
  expect(reported()).not.toContain('FAILED i2');
});

test('retries a report when the service is overloaded', async () => {
  // Unlike the 503 above, a 500 is tried again: two requests, of which the cloud records the
  // second.
  fixture.cloud.control.failNext[BILLING_PATHS.taskStatus] = 500;
  await billing.startInteraction('c', '总结');
  expect(reported()).toEqual(['NEW']);
  expect(fixture.cloud.control.requests[BILLING_PATHS.taskStatus]).toBe(2);
});

test('a late end of a stopped turn leaves the next turn open', async () => {
  await billing.startInteraction('c', '一', { interactionId: 'i1' });
  // The second turn starts in the same conversation while the first is still open, so ending by
  // conversation alone would close the wrong one.
  await billing.startInteraction('c', '二', { interactionId: 'i2' });
  await billing.endInteraction('c', 'FAILED', 'i1');
  await expect.poll(openInFile).toEqual(['i2']);
  await billing.endInteraction('c', 'FINISH', 'i2');
  // Sorted, because the order in which the reports arrive doesn't matter here.
  await vi.waitFor(() => expect(reported().sort()).toEqual(['FAILED i1', 'FINISH i2', 'NEW', 'NEW']));
});

test('reports a cloud turn under its own trace id, and no turn that it does not know', async () => {
  await billing.startInteraction('c', '一', { interactionId: 'i1', requestFrom: 'openzarn', traceId: 'i1' });
  // No turn with this id was started, so the cloud must see only the "NEW" and the "FINISH" of i1.
  await billing.endInteraction('c', 'FAILED', 'stopped');
  await billing.endInteraction('c', 'FINISH', 'i1');
  expect(fixture.cloud.control.taskReports).toMatchObject([
    { status: 'NEW', requestFrom: 'openzarn', traceId: 'i1' },
    { status: 'FINISH', interactionId: 'i1', traceId: 'i1' },
  ]);
});

test('reports turns left open by a crash once, keeps those that fail and leaves running turns alone', async () => {
  const startedAt = Date.now();
  const left = ['a', 'b'].map((id) => ({ conversationId: id, interactionId: id, startedAt, requestFrom: '' }));
  // The last two entries, one without an interaction id and one null, must be skipped without
  // losing the valid ones.
  await writeFile(inflightFile(), JSON.stringify({ interactions: [...left, { conversationId: 'x' }, null] }));
  await enter();
  await billing.startInteraction('c', '一', { interactionId: 'live' });
  // The single failure hits the report for "a", so "b" goes through and "a" stays in the file.
  fixture.cloud.control.failNext[BILLING_PATHS.taskStatus] = 503;
  // Two calls at once must not report "b" twice. The turn "live" belongs to this run and stays
  // open.
  await Promise.all([billing.recoverInflight(), billing.recoverInflight()]);
  expect(reported()).toEqual(['NEW', 'FAILED b']);
  await expect.poll(openInFile).toEqual(['a', 'live']);
  await billing.recoverInflight();
  // After the call before has reported "a", this one finds nothing left to report.
  await billing.recoverInflight();
  expect(reported()).toEqual(['NEW', 'FAILED b', 'FAILED a']);
  await expect.poll(openInFile).toEqual(['live']);
});

test('turns left open by a crash are reported once their file can be read', async () => {
  const left = { conversationId: 'a', interactionId: 'left', startedAt: Date.now() };
  await writeFile(inflightFile(), JSON.stringify({ interactions: [left] }));
  // The file can't be read until `release` is called, so the recovery has to come back to it
  // later.
  const release = holdFile(inflightFile());
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await enter();
  await billing.recoverInflight();
  await billing.startInteraction('c', '一', { interactionId: 'live' });
  // Nothing is lost or reported yet: only the new turn's start has reached the cloud.
  expect(reported()).toEqual(['NEW']);
  release();
  // Not by advancing the clock step by step, which could reach the report's timeout while the file is being read.
  vi.runOnlyPendingTimers();
  await expect.poll(reported).toEqual(['NEW', 'FAILED left']);
  await expect.poll(openInFile).toEqual(['live']);
});

test('tolerates a damaged file of open turns', async () => {
  // The JSON breaks off in the middle. Entering, recovering and starting a turn must still work,
  // and the file must be usable again afterwards.
  await writeFile(inflightFile(), '{"interactions": [');
  await enter();
  await billing.recoverInflight();
  await billing.startInteraction('c', '一', { interactionId: 'i1' });
  await expect.poll(openInFile).toEqual(['i1']);
});

test('never reports a turn under another account, and keeps it until its own account returns', async () => {
  await billing.startInteraction('c', '一', { interactionId: 'i1' });
  // From here on the first account is gone, so the end of its turn can't be sent.
  leaving.abort();
  await account.locker.clear();
  await billing.endInteraction('c', 'FAILED', 'i1');
  await billing.leave();
  // The second account shares the folder and so meets the open turn of the first, but must leave
  // it alone.
  await enter(ACCOUNTS[1].uid);
  await billing.recoverInflight();
  expect(reported()).toEqual(['NEW']);
  await enter();
  await billing.recoverInflight();
  expect(reported()).toEqual(['NEW', 'FAILED i1']);
});

test('shares a refresh between callers and discards results after sign-out', async () => {
  const [first] = await Promise.all([billing.refresh(), billing.refresh()]);
  expect(first).toMatchObject({ displayPoints: 100, memberActive: false, loading: false });
  expect(fixture.cloud.control.requests[BILLING_PATHS.privilegeQuery]).toBe(2);
  // The reset comes while this refresh is under way, so its 100 points belong to a signed-out
  // account. The caller gets the emptied state instead.
  const late = billing.refresh();
  billing.reset();
  expect(await late).toMatchObject({ points: 0, membershipMode: 'none' });
  expect(billing.getSnapshot()).toMatchObject({ points: 0, loading: false });
});

test('keeps the known points and records the error when a refresh fails', async () => {
  await billing.refresh();
  fixture.cloud.control.points = 40;
  // Twice the locker has no credential to give, which makes the refresh fail as not signed in. The
  // 40 points in the cloud therefore stay unseen and the known 100 remain.
  vi.spyOn(account.locker, 'ensure').mockResolvedValueOnce(null).mockResolvedValueOnce(null);
  expect(await billing.refresh()).toMatchObject({ displayPoints: 100, error: expect.stringContaining('未登录') });
  expect(billing.isOutdated()).toBe(true);
});

// The call without arguments asks for the same page as one of the other two, so three calls make
// two requests.
test('shares concurrent requests for a page of the points history and masks identifiers in the log', async () => {
  const { interactionId } = await billing.startInteraction('c', '总结');
  await billing.endInteraction('c', 'FINISH', interactionId);
  const pages = await Promise.all([
    billing.fetchOrderRecords(1, 50, 'test'),
    billing.fetchOrderRecords(),
    billing.fetchOrderRecords(1, 20),
  ]);
  expect(pages[0].records[0]).toMatchObject({ change: '-6', bizDescription: '总结' });
  expect(fixture.cloud.control.requests[BILLING_PATHS.orderOperate]).toBe(2);
  const log = await readLogs(fixture.dataDir);
  expect(log).toContain('[test] [billing-order] 请求 url=');
  // Only billing lines are searched for the uid, as other parts of the log are not the subject
  // here.
  const billingLines = log.split('\n').filter((line) => line.includes('billing'));
  expect(billingLines.join('\n')).not.toContain(ACCOUNTS[0].uid);
});
