/*
 * Checks how the gallery mappers turn incomplete or loosely typed replies into results, without
 * any network. Most tests hand a small literal reply to a mapper; the one for column queries uses
 * a fake gallery that records the request. Together they fix the order of fallbacks, the order of
 * columns, the limits of a slice and the meaning of `hasMore`.
 */
import { expect, test } from 'vitest';
import { mapChipsPage } from './chips.ts';
import { mapExpertContent } from './expert-pages.ts';
import { mapMarketContent, mapMarketPage, queryMarketColumn } from './market.ts';
import { mapSlice } from './pages.ts';

/**
 * `firstPage` reads the first page of the first content, so this is the least nesting that a page
 * needs.
 */
const reply = (page: object) => ({ contents: [{ pages: [page] }] });

test('a market item is read from the loose forms that the gallery uses', () => {
  // Several values are here to be left out: the count of 0, the source address that isn't a web
  // address, the empty source, the example 3 and the signature without a `pubKey`.
  // `supportInstall` comes out false because only the text `'true'` counts. `skillDesc` equals the
  // subtitle once trimmed, so no introduction appears.
  const contentExtendParam = {
    skillId: 's',
    skillDesc: ' short ',
    installCount: 0,
    supportInstall: true,
    skillSource: [{ name: 'maker', desc: 'javascript:x' }, {}],
    examples: '{"items": [{"zh": " 例 ", "url": " https://e "}, "plain", 3]}',
    gameplayImages: '{"a": "https://not-parsed"}',
    defaultGameplayImage: '["", {"url": "HTTPS://i"}]',
  };
  expect(
    mapMarketContent(
      { contentId: 'c', subTitle: 'short', contentExtendParam, extendInfo: '{"skillSignature": "x"}' },
      '办公',
    ),
  ).toEqual({
    id: 'c',
    slug: 's',
    name: 's',
    description: 'short',
    category: '办公',
    author: 'maker',
    supportInstall: false,
    sources: [{ name: 'maker' }],
    examples: [{ name: '例', actionUrl: 'https://e' }, { name: 'plain' }],
    exampleImage: 'HTTPS://i',
  });
});

test('columns are ordered, and a reply without a page is an error', () => {
  // An order given as text counts as a number, and a column without one goes last.
  const columns = [3, undefined, '1'].map((order) => ({ columnId: String(order), order }));
  expect(mapMarketPage(reply({ pageId: 'p', columns })).columns.map(({ columnId }) => columnId)).toEqual([
    '1',
    '3',
    'undefined',
  ]);
  expect(() => mapMarketPage({})).toThrow('技能市场页面数据为空');
});

test.each([
  [-5, 0, { start: 0, limit: 1 }],
  [2.5, 250, { start: 2, limit: 100 }],
])('a column query from %d for %d is clamped', async (start, limit, paginationReq) => {
  let sent: unknown;
  // The assignment also returns the body as the reply. It has no `contents`, so it maps to an
  // empty slice.
  const gallery = { terminalInfo: () => ({}), postGalleryJson: async (_path: string, body: unknown) => (sent = body) };
  await queryMarketColumn(gallery, { pageId: 'p', columnId: 'c', start, limit });
  expect(sent).toMatchObject({ paginationReq });
});

test('chips and experts fall back field by field', () => {
  const chip = { title: 'T', contentExtendParam: { skills: [{ skill: ' a ' }, { skill: '' }, {}] } };
  const columns = [{ columnName: 'code', subColumns: [{ columnId: 'c', columnName: 'N', contents: [chip] }] }];
  expect(mapChipsPage(reply({ pageId: 'p', version: 0, columns }))).toMatchObject({
    version: 1,
    scenes: [{ scene: 'code', categories: [{ name: 'N', chips: [{ chipName: 'T', content: '', skills: ['a'] }] }] }],
  });
  // Only the third member remains: the first has nothing but a type, and the empty `avatar` of the
  // second hides its icon.
  const memberInfos = [{ type: 'lead' }, { avatar: '', icon: 'https://i' }, { icon: 'https://i' }];
  expect(
    mapExpertContent(
      { contentId: 'c', contentExtendParam: { name: ' ', icon: 'HTTPS://i', tags: [{ zh: '甲' }], memberInfos } },
      '',
    ),
  ).toEqual({
    id: 'c',
    contentId: 'c',
    title: '',
    description: '',
    tags: ['甲'],
    quickPrompts: [],
    memberInfos: [{ name: '', description: '', avatar: 'https://i' }],
    columnName: '',
  });
});

test.each([
  ['says so', { hasMore: true }, true],
  ['denies it', { hasMore: false, paginationRsp: { next: 1 } }, false],
  ['names the next slice', { paginationRsp: { next: 1 } }, true],
  ['says nothing', {}, false],
])('a column has more items than a short slice if the reply %s', (_case, reply, hasMore) => {
  // One item against a limit of 100 never fills the slice, so only the reply's own fields decide.
  expect(mapSlice({ contents: [{}], ...reply }, 100, (item) => item).hasMore).toBe(hasMore);
});
