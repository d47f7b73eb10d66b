import { httpRequest, isConnectError } from '#core/base';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { type Fields, fieldsOf, firstText, isFields, itemsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { AuxError } from './errors.ts';
import type { ModelMessage } from './prompts.ts';

export interface AuxModelConfig {
  /** The base URL of the local model proxy. */
  apiBase: string;
  proxyKey: string;
  model: string;
}

export interface AuxRequest {
  messages: ModelMessage[];
  maxTokens: number;
  traceId: string;
  signal: AbortSignal;
  contentCharLimit?: number;
}

interface Reply {
  text: string;
  error?: string;
  /** The model ran out of tokens. */
  isCut?: boolean;
}

const TIMEOUT_MS = 45_000;

/** Sends one chat completion request through the model proxy and returns the answer's text. */
export async function auxChatOnce(config: AuxModelConfig, request: AuxRequest): Promise<string> {
  const { maxTokens, contentCharLimit } = request;
  let response = await post(config, request, { max_tokens: maxTokens });
  // Newer models know the limit by another name only.
  if (response.status === 400 && response.text.includes('max_tokens')) {
    response = await post(config, request, { max_completion_tokens: maxTokens });
  }
  const { text, error, isCut } = extractJsonBodyText(response.text) ?? aggregateSse(response.text);
  if (error !== undefined) throw new AuxError('upstream', error);
  if (response.status >= 300) throw new AuxError('upstream', `模型服务返回 ${response.status}`);
  // Without a limit the caller needs the whole answer: half a polished draft must not replace the draft.
  if (isCut && contentCharLimit === undefined) throw new AuxError('bad-output', '内容过长，模型未能完整输出');
  return withoutThoughts(text).slice(0, contentCharLimit);
}

function post({ apiBase, proxyKey, model }: AuxModelConfig, request: AuxRequest, limit: Record<string, number>) {
  const { messages, traceId, signal } = request;
  return httpRequest(`${apiBase}/chat/completions`, {
    method: 'POST',
    // Without a trace id, the proxy would bill the call to whichever turn is running.
    headers: { authorization: `Bearer ${proxyKey}`, 'content-type': 'application/json', 'x-quov-trace-id': traceId },
    body: JSON.stringify({ model, messages, ...limit, stream: true }),
    signal,
    timeoutMs: TIMEOUT_MS,
    timeoutText: '模型响应超时',
  }).catch((error: unknown) => {
    if (errorCode(error) === 'TIMEOUT') throw new AuxError('upstream', errorMessage(error));
    throw isConnectError(error) ? new AuxError('network', `模型代理连接失败: ${errorMessage(error)}`) : error;
  });
}

/** Some reasoning models write their thoughts in front of the answer. They never end if the tokens ran out. */
function withoutThoughts(text: string): string {
  return text.replace(/^\s*<think>.*?(?:<\/think>\s*|$)/s, '');
}

export function aggregateSse(body: string): Reply {
  const reply: Reply = { text: '' };
  for (const line of body.split(/\r?\n/)) {
    const payload = line.startsWith('data:') ? line.slice('data:'.length).trim() : '';
    if (payload === '[DONE]') break;
    const { text, error, isCut } = extractFrameText(payload);
    if (error !== undefined) return { text: reply.text, error };
    reply.text += text;
    if (isCut) reply.isCut = true;
  }
  return reply;
}

function extractFrameText(payload: string): Reply {
  const frame = fieldsOf(parseJson(payload));
  if (isFields(frame.error) || typeof frame.error === 'string') return failure(frame, '上游返回错误帧');
  const { delta, message, finish_reason } = itemsOf(frame.choices)[0] ?? {};
  const text = firstText(fieldsOf(delta).content, fieldsOf(message).content) ?? '';
  return { text, isCut: finish_reason === 'length' };
}

/** Returns undefined if the body is not a JSON reply. */
export function extractJsonBodyText(body: string): Reply | undefined {
  const reply = fieldsOf(parseJson(body));
  if (reply.error !== undefined && reply.error !== null) return failure(reply, '上游返回错误');
  const { message, finish_reason } = itemsOf(reply.choices)[0] ?? {};
  const { content } = fieldsOf(message);
  return typeof content === 'string' ? { text: content, isCut: finish_reason === 'length' } : undefined;
}

function failure({ error }: Fields, fallback: string): Reply {
  return { text: '', error: firstText(error, fieldsOf(error).message) ?? fallback };
}
