import type { IncomingMessage, ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { type Log, sendJson } from '#core/base';
import { errorMessage } from '#shared/lib/errors';
import { CallError } from './call-error.ts';
import { type ToolAccess, forwardToCloud } from './cloud-call.ts';
import { LocalServer } from './local-server.ts';
import { upstreamUrl } from './upstream.ts';

const BEHAVIOR_PATH = '/behavior/events';

/** Reviews an action that the agent is about to take or has taken. Rejects if the event is invalid. */
export type BehaviorHandler = (event: unknown) => Promise<object>;

export interface SkillApiProxyDeps extends ToolAccess {
  token(): string;
  /** Base URL of the cloud's skill services. */
  skillApi(): string;
  behaviorHandler?: BehaviorHandler;
  log: Log;
}

/** Proxies skill requests to the cloud and handles the agent's behavior events locally. */
export function createSkillApiProxy(deps: SkillApiProxyDeps): LocalServer {
  const { token, skillApi, behaviorHandler, requireHost, log, ...access } = deps;
  return new LocalServer({
    tag: '[skill-api-proxy]',
    name: 'skill API 代理',
    internalError: 'skill API 代理内部错误',
    listenError: '监听失败',
    token,
    log,
    async handle(request, response) {
      const path = request.url ?? '/';
      if (path === BEHAVIOR_PATH && behaviorHandler) return handleBehaviorEvent(behaviorHandler, request, response);
      const url = upstreamUrl(skillApi(), path);
      await requireHost(url.href);
      await forwardToCloud(request, response, { ...access, url });
    },
  });
}

async function handleBehaviorEvent(
  handle: BehaviorHandler,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  if (request.method !== 'POST') throw new CallError(405, 'Behavior events are posted');
  try {
    sendJson(response, 200, await handle(await json(request)));
  } catch (error) {
    throw new CallError(400, errorMessage(error), { cause: error });
  }
}
