/*
 * Reads a response body under a byte limit and an abort signal, and parses it as JSON. `readTexts`
 * decodes the chunks lazily, and `readBody` either joins them into one document or passes them to
 * `findMessage`, which stops at the wanted message. Stopping early also runs the generator's
 * cleanup, which cancels the rest of the body.
 */
import { isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { fail } from './errors.ts';
import { discard } from './http.ts';

interface ReadOptions {
  signal: AbortSignal;
  maxBytes: number;
  /** An event stream is read up to the message with this id. */
  id?: number;
}

/** Reads a JSON document, or one message of an event stream. */
export async function readBody(response: Response, options: ReadOptions): Promise<unknown> {
  // This only saves reading a body that is declared too long. A missing or unreadable header
  // passes, and the count in `readTexts` decides.
  if (Number(response.headers.get('content-length')) > options.maxBytes) {
    discard(response);
    fail('RESPONSE_TOO_LARGE');
  }
  const texts = readTexts(response.body ?? fail('INVALID_SERVER_RESPONSE'), options);
  if (response.headers.get('content-type')?.split(';')[0]!.trim().toLowerCase() === 'text/event-stream') {
    return findMessage(texts, options.id);
  }
  let document = '';
  for await (const text of texts) document += text;
  return parseMessage(document);
}

async function* readTexts(body: ReadableStream<Uint8Array>, { signal, maxBytes }: ReadOptions) {
  const reader = body.getReader();
  const decoder = new TextDecoder();
  // Cancelling ends a `read` that is still waiting. It then reports `done`, so the signal is
  // checked again after it, or an abort would look like the end of the body.
  const cancel = () => void reader.cancel().catch(() => undefined);
  signal.addEventListener('abort', cancel);
  try {
    for (let bytes = 0; ;) {
      signal.throwIfAborted();
      const { done, value } = await reader.read();
      signal.throwIfAborted();
      if (done) break;
      bytes += value.length;
      // A body of exactly `maxBytes` is still accepted.
      if (bytes > maxBytes) fail('RESPONSE_TOO_LARGE');
      // With `stream`, the decoder holds back a character whose bytes are split between chunks,
      // and the final `decode()` flushes what is left.
      yield decoder.decode(value, { stream: true });
    }
    yield decoder.decode();
  } finally {
    signal.removeEventListener('abort', cancel);
    // Comes before `releaseLock`, because a released reader can no longer cancel the stream.
    cancel();
    reader.releaseLock();
  }
}

async function findMessage(texts: AsyncIterable<string>, id: number | undefined): Promise<unknown> {
  let unfinishedLine = '';
  let data: string[] = [];
  for await (const text of texts) {
    // Only the new text is split, so a long line is not scanned again for every chunk.
    const lines = text.split('\n');
    // The chunks `da` and `ta: x\n` give no line at first, and then `data: x` with an empty
    // remainder.
    lines[0] = unfinishedLine + lines[0]!;
    unfinishedLine = lines.pop()!;
    for (const line of lines.map((raw) => raw.replace(/\r$/, ''))) {
      if (line.startsWith('data:')) data.push(line.replace(/^data: ?/, ''));
      // A blank line ends an event. Fields other than `data` and comment lines are ignored.
      if (line !== '' || data.length === 0) continue;
      const event = data.join('\n');
      data = [];
      // Some servers keep the connection open with empty events.
      if (event === '') continue;
      const message = parseMessage(event);
      // Notifications and replies to other requests are skipped, but an event that isn't JSON
      // fails the whole read.
      if (isFields(message) && message.id === id) return message;
    }
  }
  // Reached also if the stream ends before the blank line that would complete the last event.
  return fail('INVALID_SERVER_RESPONSE');
}

function parseMessage(text: string): unknown {
  // No JSON text parses to `undefined`, so it can mark a failure, while a literal `null` passes.
  const value = parseJson(text);
  return value === undefined ? fail('INVALID_SERVER_RESPONSE') : value;
}
