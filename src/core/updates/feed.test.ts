import { expect, test } from 'vitest';
import { isUpdateForced, parseUpdateFeed, pickUpdateArtifact } from './feed.ts';
import { compareVersion } from './versions.ts';

const sha256 = 'ab'.repeat(32);
const full = { url: 'https://x/full.exe', sha256, size: 100 };
const delta = { from: '1.0', url: 'https://x/delta.exe', sha256: sha256.toUpperCase(), size: 10 };
const read = (feed: object) => parseUpdateFeed({ version: '1.2.0', ...feed });

test.each([
  ['1.2', '1.2.0', 0],
  ['1.10.0', '1.9.9', 1],
  ['1.1.9', '1.2', -1],
  ['1.2-beta', '1.2', undefined],
])('compares %s with %s', (a, b, expected) => expect(compareVersion(a, b)).toBe(expected));

test.each([
  [[], '更新清单不是 JSON 对象'],
  [{}, '更新清单缺少有效 version'],
  [{ version: '1.2.0', downloadUrl: 'https://x', sha256: 'abc' }, '更新清单缺少有效 sha256'],
])('rejects the feed %j', (feed, message) => expect(() => parseUpdateFeed(feed)).toThrow(message));

test('forces an update only below the minimum version', () => {
  expect(['1.2', '1.1.9'].map((running) => isUpdateForced(running, read({ minVersion: '1.2.0' })))).toEqual([
    false,
    true,
  ]);
});

test.each([
  [
    'the matching delta',
    { win: full, url: 'https://y', delta: [delta] },
    '1.0',
    { kind: 'delta', from: '1.0', sha256 },
  ],
  ['the full installer for another version', { win: full, delta: [delta] }, '1.0.0', { kind: 'full', ...full }],
  [
    'the full installer when the delta is no smaller',
    { ...full, delta: [{ ...delta, size: 100 }] },
    '1.0',
    { kind: 'full' },
  ],
  ['a delta when there is nothing else', { delta: [delta] }, '1.0', { kind: 'delta' }],
])('picks %s', (_, feed, running, expected) => expect(pickUpdateArtifact(running, read(feed))).toMatchObject(expected));

test('ignores a delta without a digest', () => {
  expect(pickUpdateArtifact('1.0', read({ delta: [{ ...delta, sha256: '' }] }))).toBeUndefined();
});

const long = '修复了很多问题，并且让长对话的打开速度比以前快了很多';
test.each([
  [
    'log rows merged by version, ignoring legacy lists',
    {
      updateLog: [
        { version: '1.1.0', publishedAt: '2025-11-03', notes: long },
        { notesList: ['一', '二'] },
        { publishedAt: '2025-12-18' },
        { version: 'x', notes: '无效' },
        { version: '1.0.0' },
      ],
      changelog: [{ version: '9.0', items: ['旧'] }],
    },
    [
      { version: '1.2.0', date: '2025-12-18', items: [{ title: '一' }, { title: '二' }, { title: '本次更新' }] },
      { version: '1.1.0', date: '2025-11-03', items: [{ title: '更新说明', description: long }] },
    ],
    '一',
  ],
  [
    'a legacy list',
    {
      releases: [
        { version: '1.1', title: '标题', notes: '说明' },
        { version: '1.2', changes: [' 文字 ', { name: '名称', body: '名称' }, {}] },
      ],
    },
    [
      { version: '1.2', items: [{ title: '文字' }, { title: '名称' }] },
      { version: '1.1', items: [{ title: '标题', description: '说明' }] },
    ],
    undefined,
  ],
  ['short notes', { notes: '更快' }, [{ version: '1.2.0', items: [{ title: '更快' }] }], '更快'],
  [
    'nothing',
    { publishedAt: '2025-12-18' },
    [{ version: '1.2.0', date: '2025-12-18', items: [{ title: '本次更新' }] }],
    undefined,
  ],
])('builds the changelog from %s', (_, feed, changelog, notes) => {
  expect(read(feed)).toMatchObject({ changelog });
  expect(read(feed).notes).toBe(notes);
});
