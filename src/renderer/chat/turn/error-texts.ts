import { INSUFFICIENT_BALANCE_CODE } from '#shared/account/billing';

/** Longer texts are answers that merely mention the balance. */
const NOTICE_LENGTH = 80;
const OUT_OF_POINTS = /^[^\p{L}]*(?:您的|你的)?(?:点数|积分)(?:余额)?(?:不足|已用完|已耗尽)/u;

/** Whether the text says that the user has no points, and they have not bought any since. */
export function shouldShowMembershipPrompt(text: string, balance: number | undefined): boolean {
  if (text.length > NOTICE_LENGTH || (balance !== undefined && balance > 0)) return false;
  return OUT_OF_POINTS.test(text) || text.startsWith(`[${INSUFFICIENT_BALANCE_CODE}]`);
}

const NEXT_STEPS: [RegExp, string][] = [
  [/凭据|鉴权/, '使用自定义模型时，请在「设置 › 模型服务」中检查 API Key；使用内置模型时，请重新登录。'],
  [/模型服务连接失败/, '使用自定义模型时，也请在「设置 › 模型服务」中检查 API 地址。'],
  [/模型服务的额度/, '使用自定义模型时，请到服务商处充值，或在「设置 › 模型服务」中换一个服务。'],
  [/没有这个模型|\b404\b|Not Found/, '使用自定义模型时，请在「设置 › 模型服务」中检查 API 地址和模型名。'],
  [/模型.*配置/, '模型配置在「设置 › 模型服务」中。'],
];

export const GO_ON = '已完成的步骤都还在。发送「继续」，助手会接着做。';

/** Says what the user can do about an error, unless its text already does. A finished step must not be done twice. */
export function nextStepFor(friendlyError: string, hasSteps: boolean): string | undefined {
  const known = NEXT_STEPS.find(([pattern]) => pattern.test(friendlyError))?.[1];
  // A scheduled task that starts again or goes on by itself would run twice if the user sent it again.
  const isExplained = /请先|建议|会自动(?:重新|接着)/.test(friendlyError);
  if (hasSteps && !isExplained) return (known ?? '') + GO_ON;
  if (known || isExplained || friendlyError.includes('请')) return known;
  return '可以重新发送这条消息再试一次：复制它，再粘贴到输入框。';
}
