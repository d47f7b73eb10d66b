import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { auxChatOnce } from './transport.ts';

const THOUGHTS = `<think>\n${'好的，用户希望我给这个任务起名。'.repeat(50)}`;

let answer: string;
/** A reasoning model that refuses "max_tokens". */
const service = createServer(async (request, response) => {
  const { max_tokens: oldLimit } = (await json(request)) as { max_tokens?: number };
  const error = { message: "Unsupported parameter: 'max_tokens'. Use 'max_completion_tokens' instead." };
  response.statusCode = oldLimit === undefined ? 200 : 400;
  response.end(JSON.stringify(oldLimit === undefined ? { choices: [{ message: { content: answer } }] } : { error }));
});

beforeEach(() => once(service.listen(0, '127.0.0.1'), 'listening'));
afterEach(() => void service.close());

test.each([
  [`${THOUGHTS}</think>\n\n<title>报销单</title>`, '<title>报销单</title>'],
  [THOUGHTS, ''],
  ['<title>报销单</title>', '<title>报销单</title>'],
])('thoughts are no part of the answer', async (text, expected) => {
  answer = text;
  const apiBase = `http://127.0.0.1:${(service.address() as AddressInfo).port}/v1`;
  const signal = new AbortController().signal;
  const request = { messages: [], maxTokens: 100, traceId: 't', signal, contentCharLimit: 400 };
  expect(await auxChatOnce({ apiBase, proxyKey: 'k', model: 'm' }, request)).toBe(expected);
});
