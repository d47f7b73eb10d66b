import type { IncomingHttpHeaders } from 'node:http';
import { buffer } from 'node:stream/consumers';
import type { Log } from '#core/base';
import type { RoundCostPush } from '#shared/account/billing';
import { isPointsNumber } from '#shared/account/membership';
import { fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { type CloudAccess, requestCloud } from './cloud-call.ts';
import { LocalServer } from './local-server.ts';
import { endToEndHeaders } from './upstream.ts';

export interface BillingProxyDeps extends CloudAccess {
  token(): string;
  pipePath: string;
  /** URL of the billing service's report endpoint. */
  taskStatus(): string;
  onRoundCost?(cost: RoundCostPush): void;
  log: Log;
}

/** Forwards the agent's round reports to the billing service. */
export function createBillingProxy(deps: BillingProxyDeps): LocalServer {
  return new LocalServer({
    ...deps,
    tag: '[billing-proxy]',
    name: '计费上报代理',
    internalError: '计费代理内部错误',
    listenError: '监听失败',
    async handle(request, response) {
      const url = new URL(deps.taskStatus());
      const body = await buffer(request);
      // Disable compression, because the response is also parsed here.
      const headers = { 'accept-encoding': 'identity' };
      const reply = await requestCloud(request, response, { ...deps, url, body, headers });
      const replyBody = await buffer(reply);
      response.writeHead(reply.statusCode ?? 502, endToEndHeaders(reply.headers)).end(replyBody);
      const cost = extractProxiedRoundCost(body.toString(), replyBody.toString(), request.headers);
      if (cost) deps.onRoundCost?.(cost);
    },
  });
}

/** Only the report of a finished round has a cost. */
export function extractProxiedRoundCost(
  report: string,
  reply: string,
  headers: IncomingHttpHeaders,
  at = Date.now(),
): RoundCostPush | undefined {
  const conversationId = normalizeId(headers.localsession);
  const interactionId = normalizeId(headers.localrun);
  const { conversationStatus } = fieldsOf(parseJson(report));
  const { consumedPoints } = fieldsOf(parseJson(reply));
  if (!conversationId || !interactionId || conversationStatus !== 'FINISH') return undefined;
  if (!isPointsNumber(consumedPoints)) return undefined;
  return { conversationId, interactionId, consumedPoints, at };
}

function normalizeId(header: string | string[] | undefined): string {
  return [header].flat()[0]?.trim() ?? '';
}
