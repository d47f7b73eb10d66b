import type { Agent } from 'node:http';
import { type Log, maskCredentialInJson, maskSecret } from '#core/base';
import { delay } from '#shared/lib/async';
import { errorMessage } from '#shared/lib/errors';
import { type MarketAuth, buildMarketHeaders } from '../market/market-auth.ts';
import { BillingHttpError, postBilling } from './billing-request.ts';
import type { EndpointDevice } from './endpoint-device.ts';

/** Short, because a turn doesn't start until its "NEW" report has completed. */
const REPORT_TIMEOUT_MS = 5000;
const MAX_RETRIES = 2;
const MAX_LOGGED_REPLY = 2000;

export type ConversationStatus = 'NEW' | 'FINISH' | 'FAILED';

export interface TaskStatusRequest {
  userId: string;
  conversationStatus: ConversationStatus;
  /** The user's question. Sent only with "NEW". */
  query?: string;
  /** `sessionId` and `interactionId` are sent only when a turn ends. */
  sessionId?: string;
  interactionId?: string;
  device: EndpointDevice;
}

export interface BalanceData {
  hasBalance?: boolean;
  availableBalance?: number;
  estimatedCost?: number;
  totalFrozenAmount?: number;
}

export interface TaskStatusReply {
  balance?: boolean;
  data?: BalanceData;
  consumedPoints?: number;
  rspMsg?: string;
  code?: string;
  noticeTextInfo?: unknown;
}

export interface ReportOptions {
  url: string;
  traceId: string;
  requestFrom?: string;
  /** For logging only: a "NEW" request carries no ids. */
  logSessionId?: string;
  logInteractionId?: string;
  agent?: Agent;
  log?: Pick<Log, 'info' | 'warn'>;
}

/** Reports the start or the outcome of a turn to the cloud. */
export async function updateTaskStatus(
  auth: MarketAuth,
  request: TaskStatusRequest,
  options: ReportOptions,
): Promise<TaskStatusReply> {
  const { url, traceId, requestFrom = 'pelvoDevu', agent, log } = options;
  const payload = JSON.stringify(buildStatusBody(request));
  const headers = { ...buildMarketHeaders(auth), 'x-quov-trace-id': traceId, 'x-request-from': requestFrom };
  const session = options.logSessionId || request.sessionId || '(空)';
  const interaction = options.logInteractionId || request.interactionId || '(空)';
  const turn = `sessionid=${session} interactionid=${interaction} traceid=${traceId}`;
  const tag = `[billing] status=${request.conversationStatus} ${turn}`;

  log?.info(`${tag} 上报开始 query=${request.query === undefined ? '(无)' : maskSecret(request.query)}`);
  for (let attempt = 0; ; attempt += 1) {
    if (attempt > 0) log?.info(`${tag} 第 ${attempt} 次重试`);
    const startedAt = Date.now();
    try {
      const reply: TaskStatusReply = await postBilling({
        url,
        headers,
        payload,
        agent,
        timeoutMs: REPORT_TIMEOUT_MS,
        service: '计费接口',
      });
      log?.info(`${tag} 上报成功（${Date.now() - startedAt}ms）${describeReply(reply)}`);
      return reply;
    } catch (error) {
      const status = error instanceof BillingHttpError ? error.status : 0;
      const isBusy = status === 429 || status === 500;
      const wait = isBusy && attempt < MAX_RETRIES ? retryDelayMs(status, attempt) : undefined;
      const next = wait === undefined ? '，不再重试' : `，${wait}ms 后重试`;
      const count = `attempt ${attempt + 1}/${MAX_RETRIES + 1}`;
      log?.warn(`${tag} 上报失败（${Date.now() - startedAt}ms，${count}）: ${errorMessage(error)}${next}`);
      if (wait === undefined) throw error instanceof Error ? error : new Error(String(error));
      await delay(wait);
    }
  }
}

function buildStatusBody({
  userId,
  conversationStatus,
  query,
  sessionId,
  interactionId,
  device,
}: TaskStatusRequest): object {
  const body = { userId, conversationStatus, endpoint: { device } };
  if (conversationStatus === 'NEW') return { ...body, ...(query !== undefined && { query }) };
  return { ...body, ...(sessionId && { sessionId }), ...(interactionId && { interactionId }) };
}

/** Exponential backoff, with longer delays when rate-limited. */
function retryDelayMs(status: number, attempt: number): number {
  return (status === 429 ? 500 : 200) * 2 ** attempt;
}

function describeReply(reply: TaskStatusReply): string {
  const { rspMsg, code, balance, data, consumedPoints, noticeTextInfo } = reply;
  const notice = typeof noticeTextInfo === 'string' ? noticeTextInfo : JSON.stringify(noticeTextInfo);
  const text = maskCredentialInJson(reply, Infinity);
  return [
    `rspMsg=${rspMsg}`,
    `code=${code}`,
    `balance=${balance}`,
    `hasBalance=${data?.hasBalance}`,
    `available=${data?.availableBalance ?? '-'}`,
    `estimatedCost=${data?.estimatedCost ?? '-'}`,
    `consumedPoints=${consumedPoints ?? '-'}`,
    ...(balance === false && noticeTextInfo ? [`notice=${notice}`] : []),
    `response=${text.length > MAX_LOGGED_REPLY ? `${text.slice(0, MAX_LOGGED_REPLY)}…(截断)` : text}`,
  ].join(' ');
}
