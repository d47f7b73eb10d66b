/*
 * Pins down the functions that turn a billing snapshot and its packages into labels, numbers and
 * flags. Where the current day matters, it is passed in as a fixed instant, so the results don't
 * depend on the day of the run. Many cases are about which of two sources wins: a stated zero or a
 * fallback, a flag from the service or one derived from the packages.
 */
import { expect, test } from 'vitest';
import type { BillingSnapshot } from '#shared/account/billing';
import { legacyRemainingPoints } from '#shared/account/membership';
import {
  activeMemberOf,
  formatTamselExpireDate,
  getMembershipSummary,
  isMembershipKnown,
  packageDateLine,
  packageRemaining,
  packageTotal,
  packageUsage,
  utcMonthEndDate,
} from './membership.ts';

// The month is taken in UTC. In the second case, 00:30 at +08:00 is still 16:30 on 31 January in
// UTC, so the result is 2024-01-31 and not the end of February.
test.each([
  ['2023-12-31T23:30:00Z', '2023-12-31'],
  ['2024-02-01T00:30:00+08:00', '2024-01-31'],
  ['2024-02-10T00:00:00Z', '2024-02-29'],
])('the month of %s ends on %s', (now, end) => {
  expect(utcMonthEndDate(new Date(now))).toBe(end);
});

// Separators may be mixed, and 3 and 5 are padded to two digits. Text without a recognizable date
// comes back unchanged, while blank text gives the end of the month.
test.each([
  ['2025/3/5 12:00:00', '2025-03-05'],
  ['2025.03-05', '2025-03-05'],
  ['20250305120000', '2025-03-05'],
  ['三月五日', '三月五日'],
  [' ', '2024-02-29'],
])('formats the expiry date "%s" as %s', (text, date) => {
  expect(formatTamselExpireDate(text, new Date('2024-02-10T00:00:00Z'))).toBe(date);
});

test('reads the points of a package from its fields or its description', () => {
  expect(packageTotal({ total: 0, privilegeDetail: '总量：500' })).toBe(500);
  // A total of 0 is not nullish, so the quota of 9 is never looked at.
  expect(packageTotal({ total: 0, quota: 9 })).toBe(0);
  expect(packageTotal({ quota: '1,000' })).toBe(1000);
  expect(packageRemaining({ remaining: '', privilegeDetail: ['有效', '剩余点数： 1,234.5'] }, 7)).toBe(1234.5);
  expect(packageRemaining({ remaining: 0 }, 7)).toBe(0);
  expect(packageRemaining({}, 7)).toBe(7);
  expect(legacyRemainingPoints([{ privilegeStatus: 'Active', remaining: 0 }, { remaining: 5 }], 7)).toBe(0);
  expect(legacyRemainingPoints([{ privilegeStatus: 'Active' }], 7)).toBe(7);
});

// The percentage is the share that remains, not the share used: 250 of 1000 gives 25. A remainder
// above the total is clamped to 0 used and 100 percent, and a missing total gives 0 instead of a
// division by zero.
test.each([
  [{ total: 1000, remaining: 250 }, 750, 25],
  [{ total: 1000, remaining: 1200 }, 0, 100],
  [{ remaining: 5 }, 0, 0],
])('computes the usage of %o', (entry, used, percent) => {
  expect(packageUsage(entry, 0)).toMatchObject({ used, percent });
});

test.each([
  [{ expireTime: '2030/1/2 00:00', startTime: '20290102' }, '到期日期: 2030-01-02'],
  [{ expireTime: ' ', startTime: '20290102' }, '开始日期: 2029-01-02'],
  [{}, ''],
])('dates the package %o', (entry, line) => {
  expect(packageDateLine(entry)).toBe(line);
});

const active = { privilegeStatus: 'Active', privilegeName: '年度包' };

// A memberActive of false from the service overrules an active package, though the label still
// comes from that package.
test.each<[string, Partial<BillingSnapshot>, boolean, string]>([
  ['the service reports no membership', { memberActive: false, privilegeList: [active] }, false, '年度包'],
  ['a package is active', { privilegeList: [{}, active] }, true, '年度包'],
  ['the last query failed', { privilegeList: [active], error: 'E' }, true, '年度包'],
  [
    'the user has a paid plan',
    { tamselPremium: { membershipName: '专业', membershipSkuGroupId: 'pro' } },
    true,
    '专业',
  ],
  [
    'the user has the free plan',
    { tamselPremium: { membershipName: '基础', membershipSkuGroupId: 'tamsel-free' } },
    false,
    '基础',
  ],
])('determines membership when %s', (_case, known, isMember, label) => {
  const snapshot = { points: 0, loading: false, updatedAt: 1, ...known };
  expect(activeMemberOf(snapshot)).toBe(isMember);
  expect(getMembershipSummary(snapshot)).toEqual({ label, action: '购买' });
});

test.each([
  ['unknown without the packages of who never paid', {}, false],
  ['known from an earlier answer', { privilegeList: [{}] }, true],
  ['known for a paying member', { tamselPremium: { hasEverPaidTamselMember: true } }, true],
])('after a failed query the points are %s', (_case, known, isKnown) => {
  // With updatedAt above 0 and a mode set, the outcome depends on the error, the packages and the
  // payment flag alone.
  const failed = { points: 0, loading: false, updatedAt: 1, error: 'HTTP 500', membershipMode: 'tamsel' } as const;
  expect(isMembershipKnown({ ...failed, ...known })).toBe(isKnown);
});
