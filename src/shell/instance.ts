import { once } from 'node:events';
import { rm } from 'node:fs/promises';
import { type Socket, connect, createServer } from 'node:net';
import { text } from 'node:stream/consumers';
import { delay } from '#shared/lib/async';
import { errorCode } from '#shared/lib/errors';
import type { Platform } from './platform.ts';

/** The one process that works on a data directory. */
export interface Instance {
  /** What a second start does, after which it ends. Without a window it waits until this process has gone. */
  setWindow(window: { focus(): Promise<void> } | undefined): void;
  dispose(): Promise<void>;
}

const SHOWN = 'shown';
const RETRY_MS = 50;

/** Undefined when another process already has its window on this data directory, which has now come forward. */
export async function claimInstance(platform: Platform, dataDir: string): Promise<Instance | undefined> {
  const address = platform.pipePath(`window:${dataDir}`);
  for (;;) {
    const instance = await listen(address);
    if (instance) return instance;
    if ((await askFirst(address)) === SHOWN) return undefined;
    await delay(RETRY_MS);
  }
}

/** Undefined when the address is taken. */
async function listen(address: string): Promise<Instance | undefined> {
  const waiting = new Set<Socket>();
  let window: { focus(): Promise<void> } | undefined;

  const answerAll = async () => {
    if (!window || waiting.size === 0) return;
    await window.focus().catch(() => undefined);
    for (const socket of waiting) socket.end(SHOWN);
  };

  const server = createServer((socket) => {
    waiting.add(socket);
    socket.on('error', () => undefined);
    socket.on('close', () => waiting.delete(socket));
    void answerAll();
  });
  try {
    server.listen(address);
    await once(server, 'listening');
  } catch (error) {
    if (errorCode(error) === 'EADDRINUSE') return undefined;
    throw error;
  }

  return {
    setWindow(shown) {
      window = shown;
      void answerAll();
    },
    async dispose() {
      const closed = once(server, 'close');
      server.close();
      for (const socket of waiting) socket.destroy();
      await closed;
    },
  };
}

/** The first process's answer, empty when it has ended without one. */
async function askFirst(address: string): Promise<string> {
  try {
    return await text(connect(address));
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ECONNREFUSED') await removeDead(address);
    else if (code !== 'ENOENT' && code !== 'ECONNRESET') throw error;
    return '';
  }
}

/**
 * A process that was killed leaves its socket file behind. Only one start at a time may remove it: another one
 * would take away the socket that the first has put in its place, and both would work on the data.
 */
async function removeDead(address: string): Promise<void> {
  // A name without a file: the system gives it back however its process ends.
  const turn = createServer().listen(`\0${address}`);
  try {
    await once(turn, 'listening');
    // A start that has just made the file is about to listen on it.
    await delay(RETRY_MS);
    if (!(await isAnswered(address))) await rm(address, { force: true });
  } catch (error) {
    if (errorCode(error) !== 'EADDRINUSE') throw error;
  } finally {
    turn.close();
  }
}

async function isAnswered(address: string): Promise<boolean> {
  const socket = connect(address);
  try {
    await once(socket, 'connect');
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}
