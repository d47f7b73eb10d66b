/*
 * Feeds the directory query canned replies in place of the cloud and checks how slices are merged,
 * when the query fails and when its scope changes. By default a request takes the next reply from
 * the list, so the number and order of the replies decide the path through the loop.
 */
import { expect, test } from 'vitest';
import type { AuthStatus } from '#shared/account/account';
import { CONNECTOR_PAGE_TYPE, DATA_NO_CHANGE } from '#shared/skills/gallery';
import { type DirectoryDeps, loadConnectorDirectory } from './query.ts';

/**
 * The query part holds the word that the first test looks for in the summaries.
 */
const PACK = 'https://packs.example/a.zip?grant=secret';

/** A reply with one column, whose id, name and order are `column`. */
function slice(column: number, names: string[], next?: string, packUrl = PACK): object {
  const contents = names.map((name, order) => ({
    title: `${name}@${column}`,
    order,
    contentExtendParam: { name, packUrl },
  }));
  const columns = [{ columnId: column, columnName: `栏目${column}`, order: column, contents }];
  // The total of 99 is out of reach, so the first reply isn't taken for the whole directory and
  // `next` alone decides whether another slice is read.
  return { contents: [{ pages: [{ pageType: CONNECTOR_PAGE_TYPE, columns }] }], paginationRsp: { next, total: 99 } };
}

function load(replies: object[], overrides?: Partial<DirectoryDeps>, onResponse?: (summary: object) => void) {
  const deps: DirectoryDeps = {
    gallery: { terminalInfo: () => ({}), postGalleryJson: async () => replies.shift() },
    authStatus: () => ({ phase: 'authenticated', session: { user: { uid: 'u' } } }) as AuthStatus,
    accessZone: () => 'prod',
    marketBaseUrl: () => 'https://market.example',
    ...overrides,
  };
  return loadConnectorDirectory(deps, onResponse);
}

test('slices are merged by id, and their summaries hold no address or opaque cursor', async () => {
  const summaries: object[] = [];
  const replies = [slice(2, ['b', 'a', 'Not an id'], 'secret-cursor'), slice(1, ['a'])];
  const { result } = await load(replies, undefined, (summary) => summaries.push(summary));
  // `a` comes under column 2 first and then under column 1, whose lower order gives it the title
  // `a@1` and puts it before `b`, while its categories from both slices are kept.
  const entries = [{ id: 'a', title: 'a@1', packUrl: PACK, categories: [{ id: '1' }, { id: '2' }] }, { id: 'b' }];
  expect(result).toMatchObject({ directory: { entries } });
  expect(summaries[0]).toMatchObject({ response: { cards: 3, localIds: ['a', 'b'], unmatchedNames: 1 } });
  expect(JSON.stringify(summaries)).not.toContain('secret');
});

// The 50 replies name different cursors, so they reach the slice limit and not the check for a
// repeated one.
test.each([
  ['连接器后续分页没有返回完整目录', [slice(1, ['a'], '1'), { code: DATA_NO_CHANGE }]],
  ['连接器 a 的安装包配置冲突', [slice(1, ['a'], '1'), slice(2, ['a'], undefined, 'https://other.example')]],
  ['连接器目录分页游标未前进', [slice(1, [], '1'), slice(2, [], '1')]],
  ['连接器目录分页超过安全上限，保留旧目录', Array.from({ length: 50 }, (_, index) => slice(1, [], `${index}`))],
  ['连接器目录接口返回了无法识别的内容', [{ code: 'BUSY' }]],
])('the query fails with "%s"', async (message, replies) => {
  await expect(load(replies)).rejects.toThrow(message);
});

test('a directory is dropped if the access zone changed meanwhile', async () => {
  // The zone is read once for the scope before the query and once after it, so the two values give
  // two scopes.
  const zones = ['prod', 'green'];
  await expect(load([slice(1, ['a'])], { accessZone: () => zones.shift()! })).rejects.toThrow('用户或接入区域已改变');
});

test('another source replaces the gallery, under a scope of its own', async () => {
  const connectorDirectorySource = { scopeKey: 'local', post: async () => slice(1, ['local']) };
  const { scope, result } = await load([], { connectorDirectorySource });
  expect(result).toMatchObject({ directory: { entries: [{ id: 'local' }] } });
  expect(scope).not.toBe((await load([slice(1, ['a'])])).scope);
});
