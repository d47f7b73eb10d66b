import { errorCode, errorMessage } from '#shared/lib/errors';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';

export const SUMMON_BUSY_TEXT = '当前回合执行中，请等回合结束后再召唤';
const REPO_UNAVAILABLE = '专家仓库不可用，请稍后重试';

/** Reasons that say more than the error's code, which is the same for every failure of the repository. */
const NAMED_REASON = /签名校验失败|磁盘空间不足/;

/** `texts` is keyed by the ending of the error's code. */
export function expertOpErrorText(error: unknown, fallback: string, texts: Record<string, string>): string {
  if (NAMED_REASON.test(errorMessage(error))) return errorMessage(error);
  const known = Object.entries(texts).find(([ending]) => errorCode(error)?.endsWith(ending));
  return known?.[1] ?? friendlyIpcErrorMessage(error, fallback);
}

export function loadErrorText(error: unknown): string {
  return expertOpErrorText(error, '召唤专家失败', { BUSY: SUMMON_BUSY_TEXT, REPO_UNAVAILABLE });
}

export function installErrorText(error: unknown): string {
  return expertOpErrorText(error, '召唤失败', {
    NOT_FOUND: '专家不存在或已下架',
    REPO_UNAVAILABLE,
    INVALID_PACKAGE: '专家包校验失败，请稍后重试',
  });
}
