/*
 * Checks how bridge calls are tracked and formatted when they return, wait or fail.
 */
import { expect, test } from 'vitest';
import { IpcBreadcrumbs } from './breadcrumbs.ts';

test('lists in-flight calls in order, and slow finished calls slowest first', async () => {
  let now = 0;
  const breadcrumbs = new IpcBreadcrumbs(() => now);
  const run = (channel: string, ms: number) =>
    breadcrumbs.settleTracked(channel, () => {
      now += ms;
    });
  expect(breadcrumbs.formatIpcBreadcrumb()).toBe('ipcInFlight=[] ipcRecent=[]');

  // The 10 ms call is under the 50 ms minimum and is not kept; the 60 ms one is kept but ranks
  // sixth, past the five shown.
  for (const ms of [60, 700, 10, 90, 80, 70, 500.4]) run(`call${Math.round(ms)}`, ms);
  let finish: () => void = () => undefined;
  // The executor runs synchronously, so finish is already the real resolver while the call is
  // waiting.
  const waiting = breadcrumbs.settleTracked('chat.send', () => new Promise<void>((resolve) => (finish = resolve)));
  now += 40;
  expect(breadcrumbs.formatIpcBreadcrumb()).toBe(
    'ipcInFlight=[chat.send(40ms)] ipcRecent=[call700 700ms ; call500 500ms ; call90 90ms ; call80 80ms ; call70 70ms]',
  );

  finish();
  await waiting;
  expect(breadcrumbs.ipcBreadcrumbSnapshot().inflight).toEqual([]);
});

test('a failed call is no longer tracked and its error propagates', async () => {
  const breadcrumbs = new IpcBreadcrumbs();
  const error = new Error('no');
  const fail = () => {
    throw error;
  };
  expect(() => breadcrumbs.settleTracked('files.openPath', fail)).toThrow(error);
  // A rejection takes the promise branch, unlike the synchronous throw above.
  await expect(breadcrumbs.settleTracked('files.openPath', async () => fail())).rejects.toBe(error);
  expect(breadcrumbs.ipcBreadcrumbSnapshot().inflight).toEqual([]);
});
