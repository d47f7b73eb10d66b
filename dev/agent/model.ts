/*
 * Sends a conversation to a chat-completions service and passes the answer on while it arrives.
 * `askModel` makes the request, `read` splits the response into parts, and one `Answer` per
 * request collects them: text and thoughts go straight to the callbacks, while tool calls are
 * pieced together and returned at the end. A response that isn't a stream takes the same path as a
 * single part. Failures are thrown, even if some text has already reached the callbacks.
 */
import { ZarnError } from '#shared/lib/errors';
import { parseJson } from '#shared/lib/json';
import type { ModelSettings } from './settings.ts';

export interface ModelToolCall {
  id: string;
  type: 'function';
  /**
   * `arguments` is JSON text, not a parsed object.
   */
  function: { name: string; arguments: string };
}

export type ModelMessage =
  | { role: 'system' | 'user'; content: string }
  | { role: 'assistant'; content: string; tool_calls?: ModelToolCall[] }
  | { role: 'tool'; content: string; tool_call_id: string };

export interface ModelRequest {
  settings: ModelSettings;
  /** Authenticates the agent to the core's model proxy. */
  proxyKey: string;
  sessionId: string;
  messages: ModelMessage[];
  tools: object[];
  signal: AbortSignal;
  onText(text: string): void;
  onReasoning(text: string): void;
}

interface ToolCallPiece {
  index?: number;
  id?: string;
  function?: { name?: string; arguments?: string };
}

/** A streamed chunk or a complete response. */
interface ModelPart {
  error?: { message?: string; code?: string };
  choices?: { delta?: AnswerPiece; message?: AnswerPiece; finish_reason?: string | null }[];
}

interface AnswerPiece {
  content?: string | null;
  reasoning_content?: string | null;
  tool_calls?: ToolCallPiece[];
}

class ModelError extends ZarnError {
  /**
   * Set only if the service responded with an HTTP error.
   */
  readonly status: number | undefined;

  constructor(message: string, code: string, status?: number) {
    super(message, code);
    this.status = status;
  }
}

/** Calls the model once and returns the tool calls it requested. */
export async function askModel(request: ModelRequest): Promise<ModelToolCall[]> {
  // Checked first, as `fetch` would otherwise get a URL without a host.
  if (!request.settings.apiBase) throw new ModelError('模型地址未配置', 'MODEL_NOT_CONFIGURED');
  const response = await send(request).catch((error: unknown) => {
    // Replace fetch's technical network error with a message for the user.
    throw error instanceof TypeError ? new ModelError('模型服务没有回应', 'MODEL_UNREACHABLE') : error;
  });
  if (!response.ok) throw await responseError(response);
  const answer = new Answer(request);
  await read(response, answer);
  return answer.end();
}

function send(request: ModelRequest): Promise<Response> {
  const { settings } = request;
  return fetch(`${settings.apiBase}/chat/completions`, {
    method: 'POST',
    signal: request.signal,
    headers: {
      ...settings.headers,
      'content-type': 'application/json',
      authorization: `Bearer ${request.proxyKey}`,
      'x-session-id': request.sessionId,
    },
    body: JSON.stringify({
      model: settings.modelName,
      messages: request.messages,
      tools: request.tools,
      stream: true,
    }),
  });
}

async function read(response: Response, answer: Answer): Promise<void> {
  if (!response.headers.get('content-type')?.includes('text/event-stream')) {
    answer.add(parsePart(await response.text()));
    return;
  }
  for await (const data of eventData(response)) {
    // Some streams end with this marker, which isn't JSON and so must not reach `parsePart`.
    if (data === '[DONE]') answer.finish();
    else answer.add(parsePart(data));
  }
}

function parsePart(text: string): ModelPart {
  const part = parseJson(text);
  if (typeof part === 'object' && part !== null) return part;
  throw new ModelError('模型服务的回答无法识别', 'MODEL_ANSWER_UNREADABLE');
}

class Answer {
  readonly #request: ModelRequest;
  readonly #calls: ModelToolCall[] = [];
  #finished = false;
  /**
   * Only moves forward. From 'answer' on, tags are no longer looked for and a "<" in the text is
   * passed on at once.
   */
  #part: 'start' | 'thoughts' | 'answer' = 'start';
  /** The end of the text so far, if it may be the beginning of a tag. */
  #held = '';

  constructor(request: ModelRequest) {
    this.#request = request;
  }

  add(part: ModelPart): void {
    if (part.error) throw new ModelError(part.error.message ?? '模型返回错误', part.error.code ?? 'MODEL_ERROR');
    const choice = part.choices?.[0];
    if (!choice) return;
    const piece = choice.delta ?? choice.message;
    if (piece?.reasoning_content) this.#request.onReasoning(piece.reasoning_content);
    if (piece?.content) this.#addContent(piece.content);
    // Pieces of a streamed call name their index. Calls in a complete message may not, so their
    // position counts.
    piece?.tool_calls?.forEach((call, position) => this.#addCall(call, call.index ?? position));
    if (choice.finish_reason) this.finish();
  }

  finish(): void {
    this.#finished = true;
  }

  end(): ModelToolCall[] {
    // Text held back as a possible tag turned out to be none. It is delivered before the check
    // below, so that a cut answer still shows all its text.
    if (this.#held) this.#request[this.#part === 'thoughts' ? 'onReasoning' : 'onText'](this.#held);
    if (!this.#finished) throw new ModelError('模型的回答中途断开', 'MODEL_ANSWER_CUT');
    // Indexes that the model skipped leave gaps in the array.
    return this.#calls.filter(Boolean);
  }

  /** Some models write their thoughts in front of the answer, as "<think>…</think>". */
  #addContent(piece: string): void {
    const text = this.#held + piece;
    // Holds back leading blanks and an unfinished tag at the end. With the pieces "<thi",
    // "nk>Hm</th" and "ink>Hi", the first is held whole, the second reports the thought "Hm" and
    // holds "</th", and the third completes the closing tag and reports "Hi" as text.
    const tagAt = this.#part === 'answer' ? -1 : text.search(/^\s*$|\s*<[^>]{0,7}$/);
    const known = tagAt < 0 ? text : text.slice(0, tagAt);
    this.#held = text.slice(known.length);
    if (!known) return;
    if (this.#part === 'start') this.#part = /^\s*<think>/.test(known) ? 'thoughts' : 'answer';
    if (this.#part === 'answer') return this.#request.onText(known);
    const [thoughts, answer] = known.replace(/^\s*<think>/, '').split('</think>');
    if (thoughts) this.#request.onReasoning(thoughts);
    if (answer !== undefined) this.#part = 'answer';
    if (answer) this.#request.onText(answer);
  }

  #addCall(piece: ToolCallPiece, index: number): void {
    const call = (this.#calls[index] ??= { id: '', type: 'function', function: { name: '', arguments: '' } });
    // The first ID that isn't empty stays, while name and arguments grow: '{"a":' and '1}' become
    // '{"a":1}'.
    call.id ||= piece.id ?? '';
    call.function.name += piece.function?.name ?? '';
    call.function.arguments += piece.function?.arguments ?? '';
  }
}

async function* eventData(response: Response): AsyncGenerator<string> {
  let pending = '';
  const decoder = new TextDecoder();
  try {
    for await (const chunk of response.body!) {
      // With `stream`, a character whose bytes are split between two chunks is decoded once it is
      // complete.
      pending += decoder.decode(chunk as Uint8Array, { stream: true });
      const lines = pending.split(/\r?\n/);
      // The last line may be incomplete, so it waits for the next chunk.
      pending = lines.pop()!;
      for (const line of lines) if (line.startsWith('data:')) yield line.slice('data:'.length).trim();
    }
  } catch (error) {
    // A dropped connection is reported later by `Answer.end`.
    if (!(error instanceof TypeError)) throw error;
  }
}

async function responseError(response: Response): Promise<ModelError> {
  // A proxy may respond with HTML instead of JSON.
  const error = (parseJson(await response.text()) as ModelPart | undefined)?.error;
  const message = error?.message ?? `模型服务返回 ${response.status}`;
  return new ModelError(message, error?.code ?? 'MODEL_ERROR', response.status);
}
