import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { WebSocket } from 'ws';
import { delay } from '#shared/lib/async';

export interface PageTools {
  send<T>(method: string, params?: object): Promise<T>;
  /** Runs the expression in the page and answers what it settles with. */
  evaluate<T>(expression: string): Promise<T>;
  /** When the browser has drawn the first frame in which the condition holds, in milliseconds since the epoch. */
  timeWhen(condition: string): Promise<number>;
}

interface Answer {
  id: number;
  error?: { message: string };
  result: unknown;
}

/** Speaks to the page of a browser that has just been started. A whole test tool would slow down what it looks at. */
export async function attachToPage(profileDir: string): Promise<PageTools> {
  const socket = new WebSocket(await pageAddress(profileDir));
  await once(socket, 'open');
  const calls = new Map<number, (answer: Answer) => void>();
  let lastId = 0;
  socket.on('message', (data) => {
    const answer = JSON.parse(String(data)) as Answer;
    calls.get(answer.id)?.(answer);
    calls.delete(answer.id);
  });
  socket.on('close', () => {
    for (const [id, answer] of calls) answer({ id, error: { message: 'the page has gone' }, result: undefined });
  });

  async function send<T>(method: string, params: object = {}): Promise<T> {
    const id = ++lastId;
    const { error, result } = await new Promise<Answer>((resolve) => {
      calls.set(id, resolve);
      socket.send(JSON.stringify({ id, method, params }));
    });
    if (error) throw new Error(`${method}: ${error.message}`);
    return result as T;
  }

  async function evaluate<T>(expression: string): Promise<T> {
    const params = { expression, awaitPromise: true, returnByValue: true };
    const answer = await send<{ result: { value: T }; exceptionDetails?: object }>('Runtime.evaluate', params);
    if (answer.exceptionDetails) throw new Error(JSON.stringify(answer.exceptionDetails));
    return answer.result.value;
  }

  async function timeWhen(condition: string): Promise<number> {
    const wait = `new Promise((resolve) => {
      const look = () => requestAnimationFrame(() => {
        if (!(${condition})) return look();
        requestAnimationFrame(() => resolve(performance.timeOrigin + performance.now()));
      });
      look();
    })`;
    for (;;) {
      // The blank page that comes first takes the question with it.
      const time = await evaluate<number>(wait).catch((error: unknown) => {
        if (socket.readyState !== WebSocket.OPEN) throw error;
      });
      if (time) return time;
    }
  }

  return { send, evaluate, timeWhen };
}

async function pageAddress(profileDir: string): Promise<string> {
  for (;;) {
    const port = (await readFile(join(profileDir, 'DevToolsActivePort'), 'utf8').catch(() => '')).split('\n')[0];
    const targets = port ? await fetch(`http://127.0.0.1:${port}/json/list`).then((answer) => answer.json()) : [];
    const page = (targets as { type: string; webSocketDebuggerUrl: string }[]).find(({ type }) => type === 'page');
    if (page) return page.webSocketDebuggerUrl;
    await delay(5);
  }
}
