import { randomUUID } from 'node:crypto';
import { CRON_QUERY_HEADER } from '#core/cron';
import { SerialQueue, withTimeout } from '#shared/lib/async';
import { type Fields, fieldsOf, isFields, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { FrameworkError } from '../../errors.ts';
import type { CloudChatClient } from '../client/client.ts';
import { toConnectionFailure } from '../client/connect.ts';
import { buildCloudChatFrame, gatewayErrorOf, isRpcError, replyLayers, rpcContentOf } from '../client/frames.ts';

const QUERY_TIMEOUT_MS = 15_000;
const MAX_ANSWER_DEPTH = 8;

export type CronQueryAction = 'list' | 'add' | 'update' | 'remove' | 'run' | 'runs' | 'queryTimeList';

export type CronQueryClient = Pick<
  CloudChatClient,
  | 'ensureConnected'
  | 'isReady'
  | 'getMsgDetailContext'
  | 'sendCloudRequest'
  | 'on'
  | 'onConnectionClosed'
  | 'discardInFlight'
  | 'closeIfIdle'
>;

/** Asks the cloud computer about its scheduled tasks over the chat connection, one query at a time. */
export class CloudCronQuery {
  readonly #client: CronQueryClient;
  readonly #timeoutMs: number;
  readonly #queue = new SerialQueue();

  constructor(client: CronQueryClient, timeoutMs = QUERY_TIMEOUT_MS) {
    this.#client = client;
    this.#timeoutMs = timeoutMs;
  }

  /** Resolves with the answer's payload, whose `ans` holds the result. */
  exec(action: CronQueryAction, fields: Fields = {}): Promise<Fields> {
    const { userId } = this.#client.getMsgDetailContext();
    return this.#queue.run(() => this.#run(action, fields, userId));
  }

  async #run(action: CronQueryAction, fields: Fields, userId: string): Promise<Fields> {
    const client = this.#client;
    const [id, sessionId] = [randomUUID(), `${Date.now()}_CronQuery`];
    await client.ensureConnected(sessionId).catch((error: unknown) => {
      throw toConnectionFailure(error);
    });
    const context = client.getMsgDetailContext();
    // A query that waited across a change of user must not reach the next user's tasks.
    if (!client.isReady() || context.userId !== userId) {
      client.closeIfIdle();
      throw new FrameworkError('云端连接未就绪，请检查云端对话配置与登录态', 'CLOUD_NOT_READY');
    }
    const listeners: (() => void)[] = [];
    const answer = new Promise<Fields>((resolve, reject) => {
      const stopReading = client.on('cloudMessage', (frame) => {
        const isOwn = replyLayers(frame).some((layer) => layer.id === id || layer.taskId === id);
        const outcome = isOwn ? readAnswer(frame, action) : undefined;
        if (typeof outcome === 'string') reject(new FrameworkError(outcome, 'CRON_QUERY_FAILED'));
        else if (outcome) resolve(outcome);
      });
      const stopWatching = client.onConnectionClosed(() =>
        reject(new FrameworkError('与云端的连接已断开，请重试', 'DISCONNECTED')),
      );
      listeners.push(stopReading, stopWatching);
    });
    try {
      const events = [{ header: CRON_QUERY_HEADER, payload: { action, ...fields } }];
      client.sendCloudRequest(
        buildCloudChatFrame(context, { sessionId, id, parts: [{ kind: 'data', data: { events } }] }),
      );
      return await withTimeout(answer, this.#timeoutMs, () => {
        throw new FrameworkError(`云端定时任务 ${action} 查询超时`, 'CRON_QUERY_TIMEOUT');
      });
    } finally {
      for (const stop of listeners) stop();
      // Not every answer is marked final. Left in flight, the query would keep the socket open and hide whose a final
      // reply without an id is.
      client.discardInFlight(id);
      client.closeIfIdle();
    }
  }
}

/** Returns the payload, the text of a failure, or undefined if the frame doesn't answer the action. */
function readAnswer(frame: Fields, action: CronQueryAction): Fields | string | undefined {
  const frameError = gatewayErrorOf(frame);
  if (frameError) return frameError;
  const failure = `云端定时任务 ${action} 失败`;
  const payload = extractCronQueryPayloads(frame).find((each) => each.action === action);
  if (payload) return textOf(fieldsOf(payload.ans).error) ?? (payload.status === false ? failure : payload);
  const rpcError = rpcContentOf(frame)?.error;
  return isRpcError(rpcError) ? (textOf(rpcError.message) ?? failure) : undefined;
}

/** The cloud wraps an answer in varying layers, some of them as JSON text. */
function extractCronQueryPayloads(value: unknown, depth = 0): Fields[] {
  if (typeof value !== 'object' || value === null || depth > MAX_ANSWER_DEPTH) return [];
  const visit = (inner: unknown) => extractCronQueryPayloads(inner, depth + 1);
  const { msgDetail, header, payload } = fieldsOf(value);
  const embedded = typeof msgDetail === 'string' ? visit(parseJson(msgDetail)) : [];
  const isAnswer = fieldsOf(header).name === CRON_QUERY_HEADER.name && isFields(payload);
  return [...embedded, ...(isAnswer ? [payload] : Object.values(value).flatMap(visit))];
}
