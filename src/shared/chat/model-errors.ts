import { SIGN_IN_EXPIRED_TEXT } from '../account/unavailable.ts';

export const MODEL_GATEWAY_BUSY_MESSAGE = '模型服务当前使用人数较多，请稍后重试';
const CONTEXT_FULL = '上下文压缩已达上限，建议开始新对话或减少上下文（如禁用不必要的工具/技能）';

/** Why the agent has not answered since its start, by the errors' texts. They also reach the user outside of a turn. */
export const START_ERRORS: Record<string, string> = {
  '连接超时（未收到 connection.ack）': '助手启动的时间过长，请稍后重试',
  '连接断开（未收到 connection.ack）': '助手在启动时中断，请稍后重试',
};

/** The agent's own error codes. */
const TEXT_BY_CODE: Record<number, string> = {
  120000: '所需工具不存在（专家包可能不完整）',
  123000: '智能体调度异常',
  123008: '智能体调度异常',
  123023: '智能体运行时异常',
  120002: '当前任务类型不支持',
  123025: '子智能体未找到（包可能不完整）',
  132002: '专家团执行异常',
  132003: '专家团成员不存在（可能包已卸载）',
  132005: '专家团正忙，请稍后操作',
  132006: '专家团状态不一致，建议重新发起',
  132007: '远程成员连接失败',
  132008: '远程成员连接失败',
  153000: CONTEXT_FULL,
  153001: CONTEXT_FULL,
  153003: CONTEXT_FULL,
  181000: '模型供应商配置无效，请检查设置',
  181001: '模型调用失败',
  181002: '模型配置异常，请检查设置中的模型配置',
  181003: '模型配置异常，请检查设置中的模型配置',
  181004: '模型调用参数异常',
  181005: '模型配置异常，请检查设置中的模型配置',
  182012: '工具执行失败',
  182301: '工具执行失败',
  182600: '联网搜索失败',
  182601: '联网搜索失败',
  182602: '联网搜索失败',
  182603: '联网搜索失败',
  190000: '内容未通过安全检查，已拦截',
  199003: '本地操作执行失败',
  199004: '本地操作执行失败',
  199005: '本地操作执行失败',
  199007: '沙箱环境异常',
  199008: '沙箱环境异常',
  199009: '沙箱环境异常',
  199010: '沙箱环境异常',
};

/** The agent's notice that it is repeating a failed model call. */
export const RETRY_NOTICE_RE = /\bretry(?:ing)?\b.{0,20}\d+\s*\/\s*\d+|自动重试/i;

/** The first match wins, because one message often mentions several causes. */
const KNOWN_ERRORS: [RegExp, string][] = [
  [new RegExp(SIGN_IN_EXPIRED_TEXT), SIGN_IN_EXPIRED_TEXT],
  // These are the connections to the agent, the phone and the cloud, not to the model.
  [/^连接断开$/, '助手已断开，本轮任务已中断'],
  [/^这台电脑未允许移动端连接/, '手机连接已关闭，手机上的回答没有提交，本轮任务已停止'],
  [/^云端(?:对话)?连接/, '云端连接失败，请检查网络和登录状态后重试'],
  // A quota per minute is free again soon, and needs no payment.
  [
    /insufficient_quota|insufficient balance|(?:code|http|status)\D{0,3}402\b|^(?![^]*(?:per.?min|\btry(?: again)? (?:in|after)\b|\bretry.?(?:in|after)\b))[^]*exceeded.{0,20}quota/i,
    '模型服务的额度已用完',
  ],
  // Only the name of the model may stand in between, which "output file" in "model output file not found" isn't.
  [
    /model_not_found|\bmodel[\s:]+(?:\S*[^\sa-z]\S*\s+)?(?:(?:is|was|does|do)\s+)?not (?:found|exist)/i,
    '模型服务没有这个模型',
  ],
  [/certificate/i, '模型服务的证书不受信任，请检查电脑的日期和网络'],
  [/model[\s_-]?gateway.{0,40}(?:busy|overload)|模型网关.{0,20}(?:繁忙|拥挤|过载)/i, MODEL_GATEWAY_BUSY_MESSAGE],
  [
    /拥挤|繁忙|过载|exceeded.{0,20}quota|server_error|overloaded|rate.?limit|too many requests|service unavailable|\b(?:429|503)\b/i,
    '模型服务繁忙，请稍后重试',
  ],
  [
    /\b(?:401|403)\b|AuthenticationError|invalid proxy key|invalid_api_key|(?:incorrect|invalid).{0,12}(?:api.?key|authentication)|api.?key.{0,40}invalid|authentication fail|令牌.{0,6}(?:过期|无效|不正确)|unauthorized|鉴权/i,
    '模型服务鉴权失败，请检查设置中的模型凭据',
  ],
  [
    /context.{0,12}length|maximum context|too many tokens|reduce the length|超出.{0,6}上下文|上下文.{0,6}超/i,
    CONTEXT_FULL,
  ],
  [
    /APIConnectionError|Connection error|upstream connect failed|ECONN|ETIMEDOUT|ENOTFOUND|网络|连接/i,
    '模型服务连接失败，请检查网络或代理',
  ],
  [/timeout|超时/i, '模型响应超时，请稍后重试'],
  [/WinError 183|文件已存在|无法创建|FileExistsError/i, '团队工作区初始化失败（残留文件冲突），请重试或重启应用'],
  [RETRY_NOTICE_RE, '模型调用失败，已自动重试'],
  [/181001|model call failed/i, '模型调用失败'],
];

export function isModelGatewayBusyText(text: string): boolean {
  return mapKnownError(text) === MODEL_GATEWAY_BUSY_MESSAGE;
}

/** Returns undefined if there is no user-facing text for the error. */
function mapKnownError(text: string): string | undefined {
  if (START_ERRORS[text]) return START_ERRORS[text];
  const known = KNOWN_ERRORS.find(([pattern]) => pattern.test(text));
  if (known) return known[1];
  if (extractErrorCode(text) !== undefined) return friendlyErrorByCode(text);
  return /[\u4E00-\u9FFF]/.test(text) ? text : undefined;
}

/** Returns undefined if the text has no known error code. */
export function friendlyErrorByCode(text: string): string | undefined {
  return TEXT_BY_CODE[extractErrorCode(text) ?? 0];
}

/** A code has six digits and appears at the start, in brackets or after a label. Other numbers are ignored. */
export function extractErrorCode(text: string): number | undefined {
  const match = /(?:^|\[|\bcode\b["']?\s*[:=]?\s*["']?|错误码\s*[:：]?\s*)(\d{6})\b/i.exec(text.trim());
  return match ? Number(match[1]) : undefined;
}

/** Returns the user-facing text for a failed turn. */
export function friendlyModelError(error: unknown): string {
  const text = errorText(error);
  const known = mapKnownError(text);
  if (text && !known) console.warn('[friendlyModelError] unmapped error text:', text);
  return known ?? (text ? `处理失败：${text.slice(0, 200)}` : '处理失败，请稍后重试');
}

/** Returns the user-facing text for an error that the turn recovered from. */
export function friendlyModelWarning(warning: unknown): string {
  const text = errorText(warning);
  const known = mapKnownError(text);
  if (text && !known) console.warn('[friendlyModelWarning] unmapped warning text:', text);
  return known ?? '处理失败，请稍后重试';
}

/** For sentences that mention the retry themselves. */
export function dropRetriedSuffix(warning: string): string {
  return warning.replace(/，已自动重试$/, '');
}

function errorText(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error ?? '');
  return text.replace(/^\s*\u26A0\uFE0F?/, '').trim();
}

interface EndedRun {
  status: string;
  error?: string;
  errorCode?: string;
  errorMessage?: string;
}

export function resolveErrorInfo(run: EndedRun): string {
  if (run.status !== 'error') return '';
  const code = run.errorCode?.trim();
  return run.error?.trim() || [code && `[${code}]`, run.errorMessage?.trim()].filter(Boolean).join(' ');
}
