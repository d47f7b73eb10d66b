/*
 * Tests WorkspaceDiffs against a fake gateway that runs in memory. The setup before each test
 * records each gateway request and each reported event, and a test can replace `respond` to change
 * the next answers. The first test follows a shared watch through its end and through failed
 * subscriptions, and the second covers event filtering and a disconnect.
 */
import { beforeEach, expect, test } from 'vitest';
import type { WorkspaceDiffEvent } from '#shared/chat/events';
import type { Fields } from '#shared/lib/fields';
import { WorkspaceDiffs } from './workspace-diffs.ts';

let requests: [string, Fields][];
let events: WorkspaceDiffEvent[];
let respond: (method: string) => Promise<Fields>;
let diffs: WorkspaceDiffs;

beforeEach(() => {
  [requests, events] = [[], []];
  // The request is recorded before this runs, so the number in the id counts the requests so far:
  // the first gets w1, the second w2.
  respond = async () => ({ watch_id: `w${requests.length}`, snapshot: { repo: { branch: ' main ' } } });
  const rawRequest = (method: string, params: Fields = {}) => {
    requests.push([method, params]);
    return respond(method);
  };
  diffs = new WorkspaceDiffs({
    client: { request: async (method, params) => ({ method, params }) },
    gateway: async () => ({ rawRequest }),
    onEvent: (event) => events.push(event),
  });
});

test('shares one watch per folder, ignoring case, until it is unwatched', async () => {
  const [first, second] = await Promise.all([
    diffs.watch({ projectDir: ' C:\\Work ', conversationId: 's1' }),
    diffs.watch({ projectDir: 'c:\\work' }),
  ]);
  // Both callers get the same id, but only the one that subscribed gets the branch. The single
  // request keeps the case of the first path.
  expect([first, second]).toEqual([{ watchId: 'w1', branch: 'main' }, { watchId: 'w1' }]);
  expect(requests).toEqual([['project.git.diff_watch', { project_dir: 'C:\\Work', session_id: 's1' }]]);

  respond = () => Promise.reject(new Error('unknown watch'));
  await diffs.unwatch('w1');
  await diffs.unwatch(' ');
  expect(requests.slice(1)).toEqual([['project.git.diff_unwatch', { watch_id: 'w1' }]]);
  // This reaches the gateway again only because `unwatch` forgot the folder, although its own
  // request was rejected.
  await expect(diffs.watch({ projectDir: 'C:\\Work' })).rejects.toThrow('unknown watch');
  respond = async () => ({});
  await expect(diffs.watch({ projectDir: 'C:\\Work' })).rejects.toThrow('订阅变更失败:未返回 watchId');
  await expect(diffs.watch({ projectDir: ' ' })).rejects.toThrow('缺少工作空间目录');
});

test('reports watches as lost when the gateway disconnects', async () => {
  await diffs.watch({ projectDir: '/work' });
  const payload = { watch_id: 'w1', cron: { job_id: 'j' } };
  expect(diffs.receive({ event: 'project.git.diff_changed', payload })).toBe(true);
  expect(diffs.receive({ event: 'chat.final', payload })).toBe(false);
  diffs.handleDisconnect();
  expect(events).toEqual([
    { watchId: 'w1', kind: 'project.git.diff_changed', payload },
    { watchId: 'w1', kind: 'lost', payload: {} },
  ]);
  // The second id shows that the disconnect dropped the stored watch and a new request was sent.
  expect(await diffs.watch({ projectDir: '/work' })).toMatchObject({ watchId: 'w2' });
});
