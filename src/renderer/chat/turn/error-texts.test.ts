import { expect, test } from 'vitest';
import { MEMBERSHIP_REQUIRED_MESSAGE } from '#shared/account/billing';
import { friendlyModelError } from '#shared/chat/model-errors';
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
  expect(nextStepFor(friendlyModelError(error), false)).toContain('设置 › 模型服务');
  expect(nextStepFor(friendlyModelError(error), true)).toMatch(/设置 › 模型服务.*「继续」/);
});

test.each([
  ['助手意外退出', /重新发送/, /「继续」/],
  ['连接断开', /重新发送/, /「继续」/],
  ['HTTP 429', /^$/, /「继续」/],
  ['需要确认的操作因此停下了。只要没有退出应用或账号，这次执行会自动重新开始。', /^$/, /^$/],
  ['需要确认的操作因此停下了。只要没有退出应用或账号，助手会自动接着做完。', /^$/, /^$/],
  ['云端已断开，没有收到完整的回答。任务可能还在云端执行，请先确认结果，再决定是否重新发送', /^$/, /^$/],
])('the advice after "%s" has no finished step done again', (error, withoutSteps, withSteps) => {
  const friendly = friendlyModelError(error);
  expect(nextStepFor(friendly, false) ?? '').toMatch(withoutSteps);
  expect(nextStepFor(friendly, true) ?? '').toMatch(withSteps);
  expect(friendly).not.toMatch(/请重新发送/);
});
