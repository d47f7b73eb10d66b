import { expect, test } from 'vitest';
import { MEMBERSHIP_REQUIRED_MESSAGE } from '#shared/account/billing';
import { shouldShowMembershipPrompt } from './error-texts.ts';

test.each<[string, number | undefined, boolean]>([
  [MEMBERSHIP_REQUIRED_MESSAGE, 0, true],
  [`\u26A0\uFE0F ${MEMBERSHIP_REQUIRED_MESSAGE}`, undefined, true],
  [MEMBERSHIP_REQUIRED_MESSAGE, 100, false],
  ['表中有三位客户的积分余额不足', 0, false],
])('"%s" with a balance of %s asks for a membership: %s', (text, balance, expected) => {
  expect(shouldShowMembershipPrompt(text, balance)).toBe(expected);
});
