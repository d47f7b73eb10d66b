import type { IncomingHttpHeaders } from 'node:http';
import { buffer } from 'node:stream/consumers';
import type { Log } from '#core/base';
import type { RoundCost } from '#shared/account/billing';
import { type CloudAccess, askCloud } from './cloud-call.ts';
import { LocalServer } from './local-server.ts';
import { endToEndHeaders } from './upstream.ts';

export interface BillingProxyDeps extends CloudAccess {
  token(): string;
  pipePath: string;
  /** URL of the billing service's report endpoint. */
  taskStatus(): string;
  onRoundCost?(cost: RoundCost): void;
  log: Log;
}

/** Forwards the agent's round reports to the billing service. */
export function createBillingProxy(deps: BillingProxyDeps): LocalServer {
  const { token, pipePath, taskStatus, onRoundCost, log, ...access } = deps;
  return new LocalServer({
    tag: '[billing-proxy]',
    name: '计费上报代理',
    internalError: '计费代理内部错误',
    listenError: '监听失败',
    pipePath,
    token,
    log,
    async answer(request, response) {
      const url = new URL(taskStatus());
      const body = await buffer(request);
      // Disable compression, because the response is also parsed here.
      const headers = { 'accept-encoding': 'identity' };
      const answer = await askCloud(request, response, { ...access, url, body, headers });
      const answerBody = await buffer(answer);
      response.writeHead(answer.statusCode ?? 502, endToEndHeaders(answer.headers)).end(answerBody);
      const cost = extractProxiedRoundCost(body.toString(), answerBody.toString(), request.headers);
      if (cost) onRoundCost?.(cost);
    },
  });
}

/** Only the report of a finished round has a cost. */
export function extractProxiedRoundCost(
  report: string,
  answer: string,
  headers: IncomingHttpHeaders,
  at = Date.now(),
): RoundCost | undefined {
  const conversationId = normalizeId(headers.localsession);
  const interactionId = normalizeId(headers.localrun);
  const { conversationStatus } = parseObject(report);
  const { consumedPoints } = parseObject(answer);
  if (!conversationId || !interactionId || conversationStatus !== 'FINISH') return undefined;
  if (typeof consumedPoints !== 'number' || !Number.isFinite(consumedPoints) || consumedPoints < 0) return undefined;
  return { conversationId, interactionId, consumedPoints, at };
}

function normalizeId(header: string | string[] | undefined): string {
  return [header].flat()[0]?.trim() ?? '';
}

function parseObject(text: string): Record<string, unknown> {
  try {
    return Object(JSON.parse(text)) as Record<string, unknown>;
  } catch {
    return {};
  }
}
