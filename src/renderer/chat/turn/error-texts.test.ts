import { expect, test } from 'vitest';
import { MEMBERSHIP_REQUIRED_MESSAGE } from '#shared/account/billing';
import { nextStepFor, shouldShowMembershipPrompt } from './error-texts.ts';

test.each<[string, number | undefined, boolean]>([
  [MEMBERSHIP_REQUIRED_MESSAGE, 0, true],
  [`\u26A0\uFE0F ${MEMBERSHIP_REQUIRED_MESSAGE}`, undefined, true],
  [MEMBERSHIP_REQUIRED_MESSAGE, 100, false],
  ['表中有三位客户的积分余额不足', 0, false],
])('"%s" with a balance of %s asks for a membership: %s', (text, balance, expected) => {
  expect(shouldShowMembershipPrompt(text, balance)).toBe(expected);
});

test('a failed run that is repeated by itself is not to be sent again', () => {
  expect(nextStepFor('助手意外退出')).toContain('重新发送');
  expect(nextStepFor('需要确认的操作因此停下了。只要没有退出应用或账号，这次执行会自动重新开始。')).toBeUndefined();
});
