import { randomUUID } from 'node:crypto';
import type { Log } from '#core/base';
import { withTimeout } from '#shared/lib/async';
import { ZarnError } from '#shared/lib/errors';
import { type Fields, fieldsOf, textOf } from '#shared/lib/fields';
import type { TopicRequestFrame } from '../topics/request-frames.ts';
import type { ReportDevice } from '../topics/types.ts';
import { closeText, type ReportSockets, type ReportUser } from './report-sockets.ts';

export interface JsonRequest {
  event: string;
  /** The prefix of the request's log lines. */
  tag: string;
  timeoutMs: number;
  build(device: ReportDevice): TopicRequestFrame;
}

/** Sends one message on a socket of its own, and returns the first response with the same event. */
export async function requestJson(
  { sockets, log }: { sockets: ReportSockets; log: Pick<Log, 'info' | 'warn'> },
  user: ReportUser,
  { event, tag, timeoutMs, build }: JsonRequest,
): Promise<Fields> {
  const { ws, device } = await sockets.openWs(`query:${event}:${randomUUID().slice(0, 8)}`, user, tag);
  const response = new Promise<Fields>((resolve, reject) => {
    ws.on('message', (data: Buffer) => {
      try {
        const message = fieldsOf(JSON.parse(data.toString()));
        if (message.event === event) resolve(message);
      } catch (error) {
        reject(error);
      }
    });
    ws.once('close', (code, reason) => reject(new Error(`${event} 连接关闭 ${closeText(code, reason)}`)));
    ws.once('error', reject);
    const frame = build(device);
    const mode = textOf(frame.data.permission_mode);
    const logSent = () => log.info(`${tag} 已发送${mode ? ` permission_mode=${mode}` : ''}`);
    sockets.sendWsUtf8(ws, JSON.stringify(frame), tag).then(logSent, reject);
  });
  const onTimeout = () => {
    log.warn(`${tag} 超时 ${timeoutMs}ms`);
    throw new ZarnError(`${event} 超时 ${timeoutMs}ms`, 'TIMEOUT');
  };
  try {
    return await withTimeout(response, timeoutMs, onTimeout, user.signal);
  } finally {
    ws.close();
  }
}
