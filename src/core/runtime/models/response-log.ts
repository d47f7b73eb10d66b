/*
 * Hands on each chunk as it comes and keeps a copy of the first bytes. Once the stream has ended,
 * the copy is logged, and if it seems to hold an error object, the request is recorded as well. A
 * stream that breaks off or is abandoned skips both steps.
 */
import type { Logger } from '#core/base';
import { errorMessage } from '#shared/lib/errors';

const PREVIEW_BYTES = 1200;

export interface LoggedCall {
  status: number;
  target: string;
  traceId: string | undefined;
  requestBody: Buffer;
  log: Pick<Logger, 'info' | 'warn' | 'writeRaw'>;
}

/** Passes a response through and logs its first bytes, to help trace errors sent with a success status. */
export async function* observeResponse(body: AsyncIterable<Buffer>, call: LoggedCall): AsyncGenerator<Buffer> {
  call.log.info(`[model-proxy] 上游响应 ${call.status}（流式透传）`);
  let preview: Buffer = Buffer.alloc(0);
  let total = 0;
  for await (const chunk of body) {
    // With 1000 bytes kept and a chunk of 500, 200 more are copied, and the log then says
    // 1200/1500B.
    if (preview.length < PREVIEW_BYTES)
      preview = Buffer.concat([preview, chunk.subarray(0, PREVIEW_BYTES - preview.length)]);
    total += chunk.length;
    yield chunk;
  }
  const previewText = preview.toString();
  call.log.info(
    `[model-proxy] 上游流式响应开头 ${preview.length}/${total}B: ${previewText.replaceAll(/\r?\n/g, '\\n')}`,
  );
  // The brace is required, so `"error": null` in a normal answer doesn't match.
  if (/"error"\s*:\s*\{/.test(previewText)) recordRejection(previewText, call);
}

function recordRejection(responsePreview: string, { log, target, traceId, requestBody }: LoggedCall): void {
  // A request body that isn't JSON makes the parse throw. That ends in a warning, because logging
  // must not break a response that has already been delivered.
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
