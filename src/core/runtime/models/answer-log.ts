import type { Logger } from '#core/base';
import { errorMessage } from '#shared/lib/errors';

const HELD_BYTES = 1200;

export interface AnsweredCall {
  status: number;
  target: string;
  traceId: string | undefined;
  requestBody: Buffer;
  log: Pick<Logger, 'info' | 'warn' | 'writeRaw'>;
}

/** Passes a response through and logs its first bytes, to help trace errors sent with a success status. */
export async function* observeAnswer(answer: AsyncIterable<Buffer>, call: AnsweredCall): AsyncGenerator<Buffer> {
  call.log.info(`[model-proxy] 上游响应 ${call.status}（流式透传）`);
  let held: Buffer = Buffer.alloc(0);
  let total = 0;
  for await (const chunk of answer) {
    if (held.length < HELD_BYTES) held = Buffer.concat([held, chunk.subarray(0, HELD_BYTES - held.length)]);
    total += chunk.length;
    yield chunk;
  }
  const beginning = held.toString();
  call.log.info(`[model-proxy] 上游流式响应开头 ${held.length}/${total}B: ${beginning.replaceAll(/\r?\n/g, '\\n')}`);
  if (/"error"\s*:\s*\{/.test(beginning)) recordRejection(beginning, call);
}

function recordRejection(responsePreview: string, { log, target, traceId, requestBody }: AnsweredCall): void {
  try {
    const record = {
      timestamp: new Date().toISOString(),
      traceId,
      target,
      requestBody: JSON.parse(requestBody.toString()) as unknown,
      responsePreview,
    };
    log.writeRaw('conversations/model-rejected.log', `[MODEL_REJECTED] ${JSON.stringify(record)}`);
    log.warn('[model-proxy] 检测到网关空错误帧，完整请求体已写入 model-rejected.log');
  } catch (error) {
    log.warn(`[model-proxy] 拒绝请求体落盘失败: ${errorMessage(error)}`);
  }
}
