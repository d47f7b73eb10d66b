/*
 * Drives the conversion client and the encoder through fake threads, without real workers or
 * processes. A test sends requests, plays the thread's part by emitting replies or an exit, and
 * then checks the outcomes. Fake timers stand in for the retry, sweep and close delays, and
 * `events` records the order of kills and terminations.
 */
import { EventEmitter } from 'node:events';
import type { Worker } from 'node:worker_threads';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { OfficeWorkerRequest, OperationReport } from '#shared/files/office-messages';
import { OfficeConversionClient } from './conversion-client.ts';
import { PreviewEncoder } from './encoder.ts';

/**
 * Answers nothing by itself. A request stays pending until the test emits a reply.
 */
class FakeWorker extends EventEmitter {
  sent: OfficeWorkerRequest[] = [];
  postMessage = (request: OfficeWorkerRequest) => void this.sent.push(request);
  terminate = () => void events.push('terminate');
  ref = () => {};
  unref = () => {};

  report(id: number, category: OperationReport['category'], state: OperationReport['state'], more = {}): void {
    this.emit('message', { type: 'operation', id, category, state, detail: '', ...more });
  }
}

let workers: FakeWorker[];
let events: string[];
let client: OfficeConversionClient;

function startWorker(): Worker {
  workers.push(new FakeWorker());
  return workers.at(-1) as unknown as Worker;
}

const warm = (path = 'a') => client.warmCache(path, 1, 'docx');

beforeEach(() => {
  vi.useFakeTimers();
  workers = [];
  events = [];
  const killTree = async (pid: number) => void events.push(`kill ${pid}`);
  client = new OfficeConversionClient({ startWorker, killTree, log: () => {} });
});
afterEach(() => void vi.useRealTimers());

test('joins equal requests and declines more than 40', async () => {
  const previews = [client.convertOfficeToPdf('a', 1.2, 'docx'), client.convertOfficeToPdf('a', 0.9, 'docx')];
  // Both previews share one request, because 1.2 and 0.9 round to 1. The warm request for `a`
  // wants no PDF, so it is sent separately: 1 + 39 fills the 40 places.
  for (let index = 0; index < 39; index += 1) void warm(index ? String(index) : 'a');
  expect(await warm('one more')).toBe('skipped');
  expect(workers[0]!.sent).toHaveLength(40);
  const pdf = Uint8Array.of(1);
  workers[0]!.emit('message', { type: 'result', ids: [1], pdf, outcome: 'converted' });
  expect(await Promise.all(previews)).toEqual([pdf, pdf]);
});

test('replaces a worker that crashed before it started a converter, after 10 seconds', async () => {
  const first = warm();
  // Only a task is reported and no conversion process, so nothing can be left running and a retry
  // is allowed.
  workers[0]!.report(1, 'task', 'start');
  workers[0]!.emit('exit', 1);
  expect([await first, await warm()]).toEqual(['failed', 'skipped']);
  vi.advanceTimersByTime(10_000);
  const next = warm();
  // The id is 2, because the skipped request took no number.
  workers[1]!.emit('message', { type: 'result', ids: [2], outcome: 'hit' });
  expect(await next).toBe('hit');
});

test('stops converting for good when a worker crashes with a converter running', async () => {
  client.sweep();
  workers[0]!.report(1, 'process', 'pid', { pid: 7, phase: 'conversion' });
  workers[0]!.emit('exit', 1);
  // Six sweeps come due in this hour, and none may start a second worker.
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect([await warm(), workers.length]).toEqual(['skipped', 1]);
  await expect(client.close()).rejects.toThrow('仍有操作状态未确认');
  expect(events).toEqual(['kill 7']);
});

// With `start`, the preview that gives up causes the pause. With `unconfirmed`, the report itself
// does. In both cases `end` removes the last operation and resumes the worker.
test.each(['start', 'unconfirmed'] as const)('pauses while a process is stuck in the state "%s"', async (state) => {
  void warm();
  const worker = workers[0]!;
  worker.report(1, 'process', state);
  client.stopWaitingForConversion();
  expect(await warm('b')).toBe('skipped');
  worker.report(1, 'process', 'end');
  void warm('b');
  expect(worker.sent.slice(1)).toMatchObject([{ paused: true }, { paused: false }, { inputPath: 'b' }]);
});

test('kills the processes of a worker that does not close, and then the worker', async () => {
  const pending = warm();
  workers[0]!.report(1, 'process', 'pid', { pid: 7 });
  const closing = client.close();
  expect([await pending, await warm('b')]).toEqual(['skipped', 'skipped']);
  // The fake never exits, so the close timeout has to pass.
  await vi.advanceTimersByTimeAsync(10_000);
  await closing;
  expect(events).toEqual(['kill 7', 'terminate']);
});

test('closing reports a failed cleanup', async () => {
  void warm();
  workers[0]!.emit('message', { type: 'cleanup-error', message: 'left running' });
  const closing = client.close();
  workers[0]!.emit('exit', 0);
  await expect(closing).rejects.toThrow('left running');
});

test('a cancelled encoding keeps its place until the thread replies', async () => {
  const encoder = new PreviewEncoder(startWorker);
  const encode = (signal = new AbortController().signal) => encoder.encodeOfficePreview(Uint8Array.of(1), signal);
  const controller = new AbortController();
  const cancelled = Array.from({ length: 8 }, () => encode(controller.signal).catch((error: Error) => error.message));
  // The callers are rejected at once, but the eight entries stay, so the next request finds the
  // queue full. The reply to id 1 frees one place.
  controller.abort();
  expect(await cancelled[7]).toBe('Office 编码请求已经取消');
  await expect(encode()).rejects.toThrow('Office 编码队列已满');
  workers[0]!.emit('message', { id: 1, content: '' });
  const admitted = encode();
  workers[0]!.emit('exit', 1);
  await expect(admitted).rejects.toThrow('Office 编码 Worker 已退出');
  // The exit cleared the queue and dropped the thread, so this request starts a new one.
  void encode();
  expect(workers).toHaveLength(2);
});
