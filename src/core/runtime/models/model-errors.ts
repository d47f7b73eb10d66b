import { withTimeout } from '#shared/lib/async';
import { parseJson } from '#shared/lib/json';

/** Error codes meaning that this model is unavailable but another may work. */
const MODEL_ERRORS = new Set([
  'model_not_found',
  'model_not_available',
  'model_unavailable',
  'model_disabled',
  'model_overloaded',
]);
const STATUSES_WITH_MODEL_ERROR = new Set([200, 400, 404, 422, 503]);
const MAX_PREFIX_BYTES = 64 * 1024;
const FIRST_FRAME_MS = 1000;

interface ModelResponse {
  error?: { code?: unknown } | null;
  choices?: unknown[];
  output?: unknown[] | string;
}

export function modelErrorCode(body: Buffer | string, status: number): string | undefined {
  if (!STATUSES_WITH_MODEL_ERROR.has(status) || Buffer.byteLength(body) > MAX_PREFIX_BYTES) return undefined;
  const response = parseJson(body.toString()) as ModelResponse | null | undefined;
  if (!response || response.choices?.length || response.output?.length) return undefined;
  const code = response.error?.code;
  return typeof code === 'string' && MODEL_ERRORS.has(code.toLowerCase()) ? code.toLowerCase() : undefined;
}

/** Returns the data of the first SSE event that has any, or undefined until that event is complete. */
function firstEventData(text: string): string | undefined {
  const events = text.split(/\r\n\r\n|\n\n|\r\r/);
  events.pop();
  for (const event of events) {
    const data = event.split(/\r\n|\n|\r/).filter((line) => line.startsWith('data:'));
    if (data.length > 0) return data.map((line) => line.slice('data:'.length).replace(/^ /, '')).join('\n');
  }
  return undefined;
}

export interface InspectedResponse {
  modelError?: string;
  /** The full body, including the bytes already inspected. */
  body: AsyncIterable<Buffer>;
}

/** Checks the start of a response for a model error before any of it is forwarded. */
export async function inspectInitialModelError(
  response: AsyncIterable<Buffer>,
  headers: { 'content-type'?: string; 'content-encoding'?: string },
): Promise<InspectedResponse> {
  const type = headers['content-type']?.toLowerCase() ?? '';
  const isStream = type.includes('text/event-stream');
  const encoding = headers['content-encoding'] ?? 'identity';
  if (encoding !== 'identity' || !(isStream || type.includes('application/json'))) return { body: response };

  const chunks = response[Symbol.asyncIterator]();
  const pull = () => {
    const chunk = chunks.next();
    // Avoids an unhandled rejection if the connection breaks when nothing is awaiting this chunk.
    chunk.catch(() => {});
    return chunk;
  };
  let read: Buffer = Buffer.alloc(0);
  let next = pull();
  async function* fullBody() {
    if (read.length > 0) yield read;
    for (let chunk = await next; !chunk.done; chunk = await chunks.next()) yield chunk.value;
  }

  const deadline = performance.now() + FIRST_FRAME_MS;
  while (read.length <= MAX_PREFIX_BYTES) {
    const chunk = await withTimeout(next, Math.max(0, deadline - performance.now()), () => undefined);
    if (!chunk) break;
    if (chunk.done) return { modelError: isStream ? undefined : modelErrorCode(read, 200), body: fullBody() };
    read = Buffer.concat([read, chunk.value]);
    next = pull();
    const data = isStream ? firstEventData(read.toString()) : undefined;
    if (data !== undefined) return { modelError: modelErrorCode(data, 200), body: fullBody() };
  }
  return { body: fullBody() };
}
