/*
 * Tests the cron facet together with the real `CloudCronQuery`, on top of a fake client that
 * replies from a script. Each case lists the frames per query, calls the facet and checks the
 * result or the error code. The fake also records which query ids are in flight, so that cleanup
 * can be checked.
 */
import { expect, test } from 'vitest';
import type { Fields } from '#shared/lib/fields';
import { createCloudCron } from './cloud-cron.ts';
import { CloudCronQuery, type CronQueryClient } from './cron-query.ts';

/**
 * Wraps the payload as JSON text in `msgDetail`, so each use also exercises the unwrapping.
 */
const answer = (payload: object) => ({
  msgDetail: JSON.stringify({ commands: [{ header: { name: 'CronQuery' }, payload }] }),
});

/** Each query is answered with the next list of frames. After the last one, the connection is lost. */
function cloudThatSends(...replies: Fields[][]) {
  const inFlight = new Set<string>();
  let listener: Parameters<CronQueryClient['on']>[1] = () => {};
  let loseConnection = () => {};
  const client: CronQueryClient = {
    ensureConnected: async () => {},
    isReady: () => true,
    getMsgDetailContext: () => ({ userId: 'u', agentId: 'a' }),
    // Only the latest listener is kept and unsubscribing does nothing, which is enough because
    // queries run one at a time.
    on: (_event, added) => ((listener = added), () => {}),
    onConnectionClosed: (added) => ((loseConnection = added), () => {}),
    sendCloudRequest({ id }) {
      inFlight.add(id);
      const frames = replies.shift();
      // Running out of lists means a lost connection, whereas an empty list would leave the query
      // waiting for its timeout.
      if (!frames) return loseConnection();
      // Frames arrive during the send itself, so the query must be listening before it sends. A
      // frame's own `id` replaces the query's, which is how a case plays a reply meant for another
      // query.
      for (const frame of frames) listener({ id, ...frame });
    },
    discardInFlight: (id) => void inFlight.delete(id),
    closeIfIdle() {},
  };
  // Queries give up after 20 ms, which keeps the timeout test short.
  return { cron: createCloudCron(new CloudCronQuery(client, 20)), inFlight, client };
}

// The blank error text falls back to the general failure message. In the last case the foreign
// error is skipped, and `removed: false` in the query's own answer causes the failure.
test.each<[string, Fields[]]>([
  ['云端服务错误（errorCode=500）', [{ errorCode: 500 }]],
  ['没有权限', [answer({ action: 'remove', ans: { error: '没有权限' } })]],
  ['没有云电脑', [{ error: { code: -32000, message: '没有云电脑' } }]],
  ['云端定时任务 remove 失败', [answer({ action: 'remove', status: false, ans: { error: ' ' } })]],
  ['云端定时任务删除失败: j', [{ id: 'other', errorCode: 500 }, answer({ action: 'remove', ans: { removed: false } })]],
])('fails with %s', async (message, frames) => {
  await expect(cloudThatSends(frames).cron.remove('j')).rejects.toMatchObject({
    message,
    code: 'FRAMEWORK_CRON_QUERY_FAILED',
  });
});

test('a query without its answer times out and does not block the next, and neither stays in flight', async () => {
  // The first query asks for `list` but gets an answer to `runs`, which it ignores until it times
  // out. The second is queued meanwhile and must still run.
  const { cron, inFlight } = cloudThatSends([answer({ action: 'runs' })], [answer({ action: 'run', ans: {} })]);
  const [listing, running] = [cron.list(), cron.runNow('j')];
  await expect(listing).rejects.toThrow('云端定时任务 list 查询超时');
  await running;
  expect(inFlight.size).toBe(0);
});

test('a query fails at once if its connection is lost', async () => {
  await expect(cloudThatSends().cron.list()).rejects.toMatchObject({ code: 'FRAMEWORK_DISCONNECTED' });
});

test("a failure to connect doesn't show the system's message", async () => {
  const { cron, client } = cloudThatSends();
  client.ensureConnected = () => Promise.reject(new Error('getaddrinfo ENOTFOUND cloud.example'));
  await expect(cron.runNow('j')).rejects.toMatchObject({ code: 'FRAMEWORK_CLOUD_CONNECT_FAILED' });
});

test('a one-time task whose time has passed is not switched on', async () => {
  const job = { id: 'j', enabled: false, schedule: { kind: 'at', at: '2020-06-05T09:00:00+08:00' } };
  // One list of frames serves the lookup of the stored task. If an update were sent as well, the
  // connection would be lost and the error code would differ.
  const { cron } = cloudThatSends([answer({ action: 'list', ans: { jobs: [job] } })]);
  await expect(cron.update('j', { enabled: true })).rejects.toMatchObject({ code: 'ONCE_SCHEDULE_PAST' });
});

test('the list ends when its offset stops moving', async () => {
  // Both pages name offset 2. The first moves the list from 0 to 2, the second doesn't move it, so
  // reading stops although `hasMore` is true. The row without an id is dropped.
  const page = (id: string) => [answer({ action: 'list', ans: { jobs: [{ id }, {}], hasMore: true, nextOffset: 2 } })];
  expect(await cloudThatSends(page('a'), page('b')).cron.list()).toMatchObject([{ name: 'a' }, { name: 'b' }]);
});
