/*
 * Serves a chat-completions endpoint whose answers come from scripted scenes. The handler reduces
 * the request's messages to a turn, lets playScene choose an answer, and has respond send it as an
 * error, a stream or one JSON object. No conversation is stored here: the history arrives with
 * each request, and the tool results since the last user message show how far a scene has got.
 */
import { randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import { parseElementContextBlocks } from '#shared/chat/element-blocks-reader';
import { parseInjectedContext, restoreVisibleUserText } from '#shared/chat/user-context';
import { type CloudModule, readJson, requestUrl, sendJson } from './http.ts';
import { playScene } from './model-scenes.ts';
import type { SceneAnswer, SceneTurn } from './scene.ts';
import { defineService } from './service.ts';

export const COMPLETIONS_PATH = '/model/v1/chat/completions';

/**
 * Speed for answers that set none: 4 characters times 200 pieces is about 800 characters a second.
 */
export const PACE = { characters: 4, piecesPerSecond: 200 };

/**
 * refuse looks its status up here and throws for one that is missing, so a new status needs an
 * entry before a scene can use it.
 */
const ERRORS: Record<number, [code: string, message: string]> = {
  400: ['invalid_request', '请求的内容无法处理'],
  401: ['invalid_api_key', '凭据无效或已过期'],
  429: ['rate_limit_exceeded', '请求过于频繁，请稍后再试'],
  503: ['service_unavailable', '模型服务暂时不可用'],
};

export interface ChatRequest {
  model?: string;
  stream?: boolean;
  tools?: unknown[];
  messages?: { role: string; content?: unknown }[];
}

/**
 * Accepts a plain string or an array of parts, where a part without text adds nothing. Null and
 * other values give an empty string.
 */
export function contentText(content: unknown): string {
  if (!Array.isArray(content)) return typeof content === 'string' ? content : '';
  return content.map((part: { text?: string }) => part.text ?? '').join('');
}

function readTurn(messages: ChatRequest['messages'] = []): SceneTurn {
  const questions = messages.filter(({ role }) => role === 'user');
  // With a single question, at(-2) is undefined and so is earlier, which marks the first turn of a
  // conversation. These two hold the visible text, while sent below keeps the raw text, because
  // the context blocks are parsed from it.
  const [earlier, question] = [questions.at(-2), questions.at(-1)].map(
    (message) => message && restoreVisibleUserText(contentText(message.content)),
  );
  // Results of earlier turns must not advance the scene. The roles user, assistant, tool, user,
  // assistant, tool leave one result. Without a user message the index is -1 and the slice takes
  // everything.
  const since = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  const results = since.filter(({ role }) => role === 'tool').map(({ content }) => contentText(content));
  const sent = contentText(questions.at(-1)?.content);
  const { dock: elements } = parseElementContextBlocks(sent);
  const { files, skillNames: skills } = parseInjectedContext(sent) ?? {};
  // The m flag lets the sentence begin on any line, and the name runs to the first full stop: "You
  // work as Editor." gives "Editor".
  const role = /^You work as ([^.]+)\./m.exec(contentText(messages[0]?.content))?.[1];
  const instructions = contentText(messages[0]?.content) + sent;
  const connectors = [...instructions.matchAll(/（CLI 命令：([\w-]+)/g)].map((match) => match[1]!);
  // The lazy group ends at the first colon followed by a space, so the line "Skill folder-tidy:
  // sorts files" gives "folder-tidy".
  const offeredSkills = [...instructions.matchAll(/^Skill (.+?): /gm)].map((match) => match[1]!);
  return { question: question ?? '', files, elements, skills, offeredSkills, connectors, role, earlier, results };
}

/**
 * Ids are new on every call, so an answer should be converted once and that result used
 * throughout.
 */
function toolCalls({ tools = [] }: SceneAnswer) {
  return tools.map(({ name, args }, index) => ({
    index,
    id: `call_${randomUUID()}`,
    type: 'function',
    function: { name, arguments: JSON.stringify(args) },
  }));
}

export function pieces(text: string, length: number): string[] {
  // Spreading splits by code point, so a surrogate pair is not cut in half. Ten characters at
  // length 4 give pieces of 4, 4 and 2, and an empty text gives none.
  const characters = [...text];
  return Array.from({ length: Math.ceil(characters.length / length) }, (_, index) =>
    characters.slice(index * length, (index + 1) * length).join(''),
  );
}

async function streamAnswer(response: ServerResponse, model: string, answer: SceneAnswer): Promise<void> {
  const id = `chatcmpl-${randomUUID()}`;
  const send = (delta: object, finish: string | null = null) => {
    const choices = [{ index: 0, delta, finish_reason: finish }];
    response.write(`data: ${JSON.stringify({ id, object: 'chat.completion.chunk', model, choices })}\n\n`);
  };
  response.writeHead(200, { 'Content-Type': 'text/event-stream; charset=utf-8', 'Cache-Control': 'no-store' });
  send({ role: 'assistant', content: '' });

  const { characters, piecesPerSecond } = answer.pace ?? PACE;
  const deltas = [
    ...pieces(answer.thinking ?? '', characters).map((piece) => ({ reasoning_content: piece })),
    ...pieces(answer.text ?? '', characters).map((piece) => ({ content: piece })),
  ];
  const startedAt = performance.now();
  // The check on destroyed ends the loop early when the client has gone.
  for (let sent = 0; sent < deltas.length && !response.destroyed;) {
    // Pace by elapsed time: timers are too coarse for hundreds of chunks per second.
    const due = ((performance.now() - startedAt) / 1000) * piecesPerSecond;
    // Sends what is due in total, so a late timer is made up for: 50 ms after the start, at 200
    // pieces a second, ten pieces should be out.
    while (sent < Math.min(due, deltas.length)) send(deltas[sent++]!);
    await sleep(1000 / piecesPerSecond);
  }
  // Destroying the response leaves out the finish reason and the closing [DONE], so the client
  // sees a cut connection instead of a short answer.
  if (answer.breaks) return void response.destroy();

  for (const call of toolCalls(answer)) {
    // The first chunk of a call carries its id and name, and later ones only the index and the
    // next part of the arguments. Arguments of 450 characters follow as 200, 200 and 50.
    send({ tool_calls: [{ ...call, function: { name: call.function.name, arguments: '' } }] });
    for (const piece of pieces(call.function.arguments, 200)) {
      send({ tool_calls: [{ index: call.index, function: { arguments: piece } }] });
    }
  }
  // An empty tools array would also count as tool calls, so a scene that calls nothing must leave
  // the property out.
  send({}, answer.tools ? 'tool_calls' : 'stop');
  response.end('data: [DONE]\n\n');
}

function sendAnswer(response: ServerResponse, model: string, answer: SceneAnswer): void {
  const message = {
    role: 'assistant',
    content: answer.text ?? '',
    ...(answer.thinking && { reasoning_content: answer.thinking }),
    ...(answer.tools && { tool_calls: toolCalls(answer) }),
  };
  const choices = [{ index: 0, message, finish_reason: answer.tools ? 'tool_calls' : 'stop' }];
  sendJson(response, 200, { id: `chatcmpl-${randomUUID()}`, object: 'chat.completion', model, choices });
}

function refuse(response: ServerResponse, status: number): void {
  const [code, message] = ERRORS[status]!;
  sendJson(response, status, { error: { code, message } });
}

export function isAuthorized({ headers }: IncomingMessage): boolean {
  // The ?? moves on only when the first header is missing, so an empty businesscredential gives
  // false even beside a filled authorization header.
  return Boolean(headers.businesscredential ?? headers.authorization);
}

export async function respond(response: ServerResponse, request: ChatRequest, answer: SceneAnswer): Promise<void> {
  const { model = 'Auto-Model', stream } = request;
  // A status has to be handled before streaming begins, because it can't change once the headers
  // are out.
  if (answer.status) refuse(response, answer.status);
  else if (stream) await streamAnswer(response, model, answer);
  else sendAnswer(response, model, answer);
}

/** A chat-completions API that plays scripted scenes, selected by a word in the prompt. */
export const modelService = defineService({
  addresses: ({ https }) => ({ modelApi: `${https}/model/v1` }),
  create: createModelApi,
});

export function createModelApi(): CloudModule {
  return {
    async handle(request, response) {
      const { pathname } = requestUrl(request);
      if (!pathname.startsWith('/model/')) return false;
      // The credential comes before the path, so an unknown path under /model/ gives 401 without
      // one and 404 with one.
      if (!isAuthorized(request)) {
        refuse(response, 401);
      } else if (pathname !== COMPLETIONS_PATH || request.method !== 'POST') {
        sendJson(response, 404, { error: { code: 'not_found', message: `没有 ${request.method} ${pathname}` } });
      } else {
        const body: ChatRequest = await readJson(request);
        await respond(response, body, playScene(readTurn(body.messages), !!body.tools?.length));
      }
      return true;
    },
  };
}
