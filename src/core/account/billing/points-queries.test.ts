/*
 * Checks how service replies are parsed and how query results are merged into a snapshot. The
 * parser tests feed loosely typed replies and expect normalized values or an error. The snapshot
 * tests pass partial results to `nextSnapshot`, where a missing field stands for a failed query,
 * and check which earlier values survive.
 */
import { expect, test } from 'vitest';
import {
  buildOrderOperateBody,
  parseMembershipControlResponse,
  parseOrderOperateResponse,
  parseSkuInfoResponse,
  sumPrivilegeDetailPoints,
} from './points-queries.ts';
import { nextSnapshot } from './snapshot.ts';

// Each row gives one package and its expected points. Grouped digits are read as one number, so
// `1,200` and `12.5` make 1212.5, while dates add nothing. Without a detail the other fields are
// summed: 5 + 7 = 12, with `x7` ignored.
test.each<[string, unknown, number]>([
  ['a number', { privilegeDetail: 300 }, 300],
  ['grouped digits', { privilegeDetail: ['剩余点数：1,200', '剩余: 12.5'] }, 1212.5],
  ['numeric strings', { privilegeDetail: ['1,200', '1200.5', '至2025.12.31'] }, 2400.5],
  ['a date', { privilegeDetail: '有效期至2025-12-31 23:59:59' }, 0],
  ['a number in a sentence', { privilegeDetail: ['每月赠送1,300点', '2025年12月31日到期', '至20251231'] }, 1300],
  ['a total beside the remaining points', { privilegeDetail: ['总量：500', '剩余点数：300'] }, 300],
  ['no detail', { remainingPoints: 5, remainPoint: '7', point: 'x7' }, 12],
  ['a detail beside other fields', { privilegeDetail: '剩余：3', point: 100 }, 3],
])('counts the points of a package with %s', (_case, entry, points) => {
  // The extra `null` checks that a broken entry in the list adds nothing.
  expect(sumPrivilegeDetailPoints([entry, null])).toBe(points);
});

// `privilegeList` is null, so the packages come from `privileges`, where the bare 4 is dropped and
// 3 points remain. The blank `skuGroupId` disappears and the text `9` becomes a number.
test('reads packages and premium membership from every supported response shape', () => {
  const membership = { skuGroupName: '专业', skuGroupId: ' ' };
  const tamselPremiumPrivilege = { membership, aiPoints: { totalPoints: '9' } };
  const privileges = [{ privilegeDetail: 3 }, 4];
  const reply = { code: '0', data: { code: 'success', privilegeList: null, privileges, tamselPremiumPrivilege } };
  expect(parseSkuInfoResponse(reply)).toEqual({
    points: 3,
    privilegeList: [{ privilegeDetail: 3 }],
    tamselPremium: { membershipName: '专业', totalPoints: 9 },
  });
  // A list of the wrong type gives an empty result; `privileges` is not used in its place.
  expect(parseSkuInfoResponse({ privilegeList: 'none', privileges: [{}] }).privilegeList).toEqual([]);
  // The outer code reports success, but the nested 401 must still throw.
  expect(() => parseSkuInfoResponse({ code: '0', result: { code: 401, desc: '过期' } })).toThrow(
    '过期（errorCode=401）',
  );
});

test('reads a page of records', () => {
  // The number -6 becomes text, and the entry that isn't an object is dropped.
  const records = [{ change: -6, bizTitle: '任务', createTime: 5 }, 'broken'];
  expect(parseOrderOperateResponse({ data: { records, total: '35' } })).toEqual({
    records: [{ change: '-6', bizTitle: '任务' }],
    total: 35,
    currentPage: 1,
    pageSize: 1,
  });
  expect(() => parseOrderOperateResponse({ errorCode: 'E1' })).toThrow('查询明细失败（errorCode=E1）');
});

// Text is trimmed and compared without case, and only `true` turns the benefit on; `1` does not.
test.each<[unknown, boolean]>([
  [true, true],
  [' TRUE ', true],
  ['1', false],
  [undefined, false],
])('parses the premium benefit flag %s as %s', (itemValue, isOn) => {
  const pages = [{ columns: [{ contents: [{ itemValue }] }] }];
  expect(parseMembershipControlResponse({ code: 'SUCCESS', pages })).toBe(isOn);
});

test('omits empty fields from a records query', () => {
  // Blank strings count as absent, also inside `mediaIds`, and the paging defaults are filled in.
  expect(buildOrderOperateBody(' ', { mediaIds: [' '], searchType: ' ' })).toEqual({
    operateType: 'AI_POINT_DETAIL_QUERY',
    operateInfo: { pageNo: 1, pageSize: 1000 },
  });
});

/**
 * `updatedAt: 1` lets the tests detect a new timestamp, and 50 and 70 are the values to look for
 * when old points are kept.
 */
const known = { points: 50, loading: true, updatedAt: 1, displayPoints: 70 };
/**
 * Reports 30 points, but its active package has 0 remaining. The merged result then has
 * `legacyPoints: 0`, whereas 30 points with an empty list give 30.
 */
const legacy = { points: 30, privilegeList: [{ privilegeStatus: 'Active', remaining: 0 }] };
const premium = { totalPoints: 900, membershipSkuGroupId: 'pro' };

// Rows list only the fields they are about, since `toMatchObject` ignores the others. With the
// benefit on, 0 legacy points and 900 premium points display as 900; with it off, the 900 are left
// out and 30 is displayed.
test.each([
  [
    'a paying member keeps their points when the legacy query fails',
    { premium: { ...premium, hasEverPaidTamselMember: true }, isBenefitOn: true, error: 'E' },
    { points: 900, displayPoints: 900, legacyPoints: 0, membershipMode: 'tamsel', memberActive: true, error: 'E' },
  ],
  [
    'a paying member remains one when only the benefit query fails',
    { premium: { ...premium, hasEverPaidTamselMember: true }, legacy: { points: 0, privilegeList: [] }, error: 'E' },
    { displayPoints: 900, membershipMode: 'tamsel', memberActive: true, error: 'E' },
  ],
  [
    'points are unknown for an unpaid member with the benefit when the legacy query fails',
    { premium, isBenefitOn: true, error: 'E' },
    { points: 50, displayPoints: 900, membershipMode: 'tamsel', error: 'E' },
  ],
  [
    'keeps the previous points when all queries fail',
    { isBenefitOn: false, error: 'E' },
    { points: 50, displayPoints: 70, error: 'E' },
  ],
  [
    'both kinds of points add up',
    { premium, isBenefitOn: true, legacy },
    { points: 30, legacyPoints: 0, tamselPoints: 900, displayPoints: 900, membershipMode: 'legacy' },
  ],
  [
    'without the benefit only packages count',
    { premium, isBenefitOn: false, legacy: { points: 30, privilegeList: [] } },
    { legacyPoints: 30, displayPoints: 30, membershipMode: 'legacy', memberActive: false },
  ],
])('%s', (_case, results, expected) => {
  const snapshot = nextSnapshot(known, results);
  expect(snapshot).toMatchObject({ ...expected, loading: false });
  expect(snapshot.updatedAt).toBeGreaterThan(1);
});

// Two merges in a row: `before` produces the previous snapshot, then a result without `premium`
// follows. Expected are `displayPoints` and `memberActive`.
test.each([
  ['a member keeps their points', { premium, isBenefitOn: true, legacy }, [900, true]],
  [
    'who has no membership sees their points',
    { isBenefitOn: false, legacy: { points: 0, privilegeList: [] } },
    [30, false],
  ],
  ['nothing is known at the first start', { error: 'E' }, [undefined, undefined]],
])('when only the premium query fails, %s', (_case, before, expected) => {
  const previous = nextSnapshot({ points: 0, loading: true, updatedAt: 0 }, before);
  // The same 30 legacy points arrive in every row, so the differing outcomes come from the
  // previous snapshot alone: a member keeps 900, a known non-member gets 30, and without earlier
  // knowledge both values stay undefined.
  const { displayPoints, memberActive } = nextSnapshot(previous, {
    legacy: { points: 30, privilegeList: [] },
    error: 'E',
  });
  expect([displayPoints, memberActive]).toEqual(expected);
});
