/*
 * Runs raw error texts through the mapping to user-facing text, then checks code extraction and
 * the error info of an ended run. Recognized texts must read the same as a turn's error and as a
 * warning. The two functions differ only in their fallback for unrecognized texts.
 */
import { expect, test } from 'vitest';
import { extractErrorCode, friendlyModelError, friendlyModelWarning, resolveErrorInfo } from './model-errors.ts';

const unknownWarning = '处理失败，请稍后重试';

// Some rows match several patterns and so depend on their order: the 401 with the sign-in text
// must reach the sign-in entry before the credentials entry. A quota error that names a retry time
// counts as busy, not as used up. In the last row, 150000 has no label, so the Chinese text passes
// through.
test.each([
  ['model gateway is busy', '模型服务当前使用人数较多，请稍后重试'],
  ['Error: rate-limit reached', '模型服务繁忙，请稍后重试'],
  ['HTTP 429', '模型服务繁忙，请稍后重试'],
  ['429 You exceeded your current quota.\nPlease retry in 34s.', '模型服务繁忙，请稍后重试'],
  ['exceeded token quota per minute, try again in 20 seconds', '模型服务繁忙，请稍后重试'],
  ['429 You exceeded your current quota, please check your plan', '模型服务的额度已用完'],
  ["Error code: 402 - {'error': {'message': 'Insufficient Balance'}}", '模型服务的额度已用完'],
  ['Authentication Fails, Your api key: ****1234 is invalid', '模型服务鉴权失败，请检查设置中的模型凭据'],
  ['Invalid Authentication', '模型服务鉴权失败，请检查设置中的模型凭据'],
  ['invalid api key', '模型服务鉴权失败，请检查设置中的模型凭据'],
  ['令牌已过期或验证不正确', '模型服务鉴权失败，请检查设置中的模型凭据'],
  ["model 'llama3' not found", '模型服务没有这个模型'],
  ['Model Not Exist', '模型服务没有这个模型'],
  ['Error code: 401 - 登录状态已过期，请重新登录', '登录状态已过期，请重新登录'],
  ['\u26A0\uFE0F 401 Unauthorized', '模型服务鉴权失败，请检查设置中的模型凭据'],
  ["This model's maximum context is 8k", '上下文压缩已达上限，建议开始新对话或减少上下文（如禁用不必要的工具/技能）'],
  ['连接断开', '助手已断开，本轮任务已中断'],
  ['连接超时（未收到 connection.ack）', '助手启动的时间过长，请稍后重试'],
  ['云端对话连接失败', '云端连接失败，请检查网络和登录状态后重试'],
  ['连接超时', '模型服务连接失败，请检查网络或代理'],
  ['Request timeout', '模型响应超时，请稍后重试'],
  ['点数余额不足，购买会员后即可继续使用', '点数余额不足，购买会员后即可继续使用'],
  ['[182601] search backend down', '联网搜索失败'],
  ['磁盘已满，共 150000 个文件未写入', '磁盘已满，共 150000 个文件未写入'],
])('%s is shown as "%s"', (raw, expected) => {
  expect(friendlyModelError(raw)).toBe(expected);
  // An Error is reduced to its message, so it maps like the bare string.
  expect(friendlyModelWarning(new Error(raw))).toBe(expected);
});

test('an unrecognized error still shows its cause', () => {
  expect(friendlyModelError('id 14290 not found')).toBe('处理失败：id 14290 not found');
  expect(friendlyModelError('model output file not found')).toBe('处理失败：model output file not found');
  // Unlike the turn's error, a warning leaves out the unrecognized cause.
  expect(friendlyModelWarning('id 14290 not found')).toBe(unknownWarning);
  expect(friendlyModelError(undefined)).toBe(unknownWarning);
});

test.each([
  ['[181004] bad value', 181004],
  ['error code: 182012', 182012],
  ['181004: bad value', 181004],
  ['wrote 150000 lines', undefined],
])('extracts the error code from "%s"', (text, code) => {
  expect(extractErrorCode(text)).toBe(code);
});

test.each([
  [{ error: ' 坏了 ', errorCode: 'X' }, '坏了'],
  [{ errorCode: 'X', errorMessage: 'broken' }, '[X] broken'],
  [{ errorCode: 'X' }, '[X]'],
  [{}, ''],
])('the error info of %o is "%s"', (fields, expected) => {
  expect(resolveErrorInfo({ status: 'error', ...fields })).toBe(expected);
  // Any status but "error" yields an empty string, even with error fields set.
  expect(resolveErrorInfo({ status: 'completed', ...fields })).toBe('');
});
