import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import { WebSocket } from 'ws';
import { delay } from '#shared/lib/async';

type Commands = ProtocolMapping.Commands;

export interface PageTools {
  send<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): Promise<Commands[M]['returnType']>;
  /** Evaluates the expression in the page and resolves with its awaited value. */
  evaluate<T>(expression: string): Promise<T>;
  /** Resolves with the epoch milliseconds at which the first frame that meets the condition was rendered. */
  timeWhen(condition: string): Promise<number>;
  detach(): void;
}

interface Reply {
  id: number;
  error?: { message: string };
  result: unknown;
}

/** Attaches a minimal DevTools client to a newly started browser. Playwright would distort the measurements. */
export async function attachToPage(profileDir: string): Promise<PageTools> {
  return attachTo(await pageAddress(profileDir));
}

/** Attaches to a page or to the inspector of a Node process. */
export async function attachTo(address: string): Promise<PageTools> {
  const socket = new WebSocket(address);
  await once(socket, 'open');
  const calls = new Map<number, (reply: Reply) => void>();
  let lastId = 0;
  socket.on('message', (data) => {
    const reply = JSON.parse(String(data)) as Reply;
    calls.get(reply.id)?.(reply);
    calls.delete(reply.id);
  });
  socket.on('close', () => {
    for (const [id, reply] of calls) reply({ id, error: { message: 'the page was closed' }, result: undefined });
  });

  async function send<M extends keyof Commands>(method: M, params: object = {}): Promise<Commands[M]['returnType']> {
    const id = ++lastId;
    const { error, result } = await new Promise<Reply>((resolve) => {
      calls.set(id, resolve);
      socket.send(JSON.stringify({ id, method, params }));
    });
    if (error) throw new Error(`${method}: ${error.message}`);
    return result as Commands[M]['returnType'];
  }

  async function evaluate<T>(expression: string): Promise<T> {
    const params = { expression, awaitPromise: true, returnByValue: true };
    const reply = await send('Runtime.evaluate', params);
    if (reply.exceptionDetails) throw new Error(JSON.stringify(reply.exceptionDetails));
    return reply.result.value as T;
  }

  async function timeWhen(condition: string): Promise<number> {
    const wait = `new Promise((resolve) => {
      const poll = () => requestAnimationFrame(() => {
        if (!(${condition})) return poll();
        requestAnimationFrame(() => resolve(performance.timeOrigin + performance.now()));
      });
      poll();
    })`;
    for (;;) {
      // Retry if the evaluation is lost when the initial blank page navigates.
      const time = await evaluate<number>(wait).catch((error: unknown) => {
        if (socket.readyState !== WebSocket.OPEN) throw error;
      });
      if (time) return time;
    }
  }

  return { send, evaluate, timeWhen, detach: () => socket.close() };
}

async function pageAddress(profileDir: string): Promise<string> {
  for (;;) {
    const port = (await readFile(join(profileDir, 'DevToolsActivePort'), 'utf8').catch(() => '')).split('\n')[0];
    const targets = port ? await fetch(`http://127.0.0.1:${port}/json/list`).then((reply) => reply.json()) : [];
    const page = (targets as { type: string; webSocketDebuggerUrl: string }[]).find(({ type }) => type === 'page');
    if (page) return page.webSocketDebuggerUrl;
    await delay(5);
  }
}
