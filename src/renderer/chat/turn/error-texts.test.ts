import { expect, test } from 'vitest';
import { MEMBERSHIP_REQUIRED_MESSAGE } from '#shared/account/billing';
import { friendlyModelError } from '../../chat-model/model-errors.ts';
import { nextStepFor, shouldShowMembershipPrompt } from './error-texts.ts';

test.each<[string, number | undefined, boolean]>([
  [MEMBERSHIP_REQUIRED_MESSAGE, 0, true],
  [`\u26A0\uFE0F ${MEMBERSHIP_REQUIRED_MESSAGE}`, undefined, true],
  [MEMBERSHIP_REQUIRED_MESSAGE, 100, false],
  ['表中有三位客户的积分余额不足', 0, false],
])('"%s" with a balance of %s asks for a membership: %s', (text, balance, expected) => {
  expect(shouldShowMembershipPrompt(text, balance)).toBe(expected);
});

test.each([
  'Not Found: The requested resource was not found',
  "Error code: 404 - {'error': {'message': 'The model `gpt-x` does not exist', 'code': 'model_not_found'}}",
  "Error code: 429 - {'error': {'message': 'You exceeded your current quota', 'code': 'insufficient_quota'}}",
])('what only the settings can mend leads there: %s', (error) => {
  expect(nextStepFor(friendlyModelError(error))).toContain('设置 › 模型服务');
});

test('a failed run that is repeated by itself is not to be sent again', () => {
  expect(nextStepFor('助手意外退出')).toContain('重新发送');
  expect(nextStepFor('需要确认的操作因此停下了。只要没有退出应用或账号，这次执行会自动重新开始。')).toBeUndefined();
});
