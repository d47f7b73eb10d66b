import { once } from 'node:events';
import { rm } from 'node:fs/promises';
import { type Socket, connect, createServer } from 'node:net';
import { text } from 'node:stream/consumers';
import { delay, withTimeout } from '#shared/lib/async';
import { ZarnError, errorCode } from '#shared/lib/errors';
import type { Platform } from './platform.ts';

/** The single-instance lock on a data directory. */
export interface Instance {
  /** Sets the window that a second launch focuses. Without one, it waits for a window or for this process to exit. */
  setWindow(window: { focus(): Promise<void> } | undefined): void;
  dispose(): Promise<void>;
}

const SHOWN = 'shown';
const RETRY_MS = 50;
/** Longer than a start or a shutdown takes, even on an old computer. */
const REPLY_TIMEOUT_MS = 120_000;
const HANGS = '应用已经在运行，但没有响应。请稍后再试；如果一直这样，请重新启动电脑。';
const ELEVATED = '应用已经以管理员身份运行。请点击它在任务栏或托盘里的图标，或退出它之后再启动。';

/** Returns undefined if another process owns the data directory, after focusing that process's window. */
export async function claimInstance(platform: Platform, dataDir: string): Promise<Instance | undefined> {
  const address = platform.pipePath(`window:${dataDir}`);
  for (;;) {
    const instance = await listen(address);
    if (instance) return instance;
    // The user has just started this process, so it may pass the foreground on.
    platform.shareForeground?.();
    if ((await requestFocus(address)) === SHOWN) return undefined;
    await delay(RETRY_MS);
  }
}

/** Returns undefined if the address is in use. */
async function listen(address: string): Promise<Instance | undefined> {
  const waiting = new Set<Socket>();
  let window: { focus(): Promise<void> } | undefined;

  const focusAndReply = async () => {
    if (!window || waiting.size === 0) return;
    await window.focus().catch(() => undefined);
    for (const socket of waiting) socket.end(SHOWN);
  };

  const server = createServer((socket) => {
    waiting.add(socket);
    socket.on('error', () => undefined);
    socket.on('close', () => waiting.delete(socket));
    void focusAndReply();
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
      void focusAndReply();
    },
    async dispose() {
      const closed = once(server, 'close');
      server.close();
      for (const socket of waiting) socket.destroy();
      await closed;
    },
  };
}

/** Returns the owning process's response, or an empty string if it exited without one. */
async function requestFocus(address: string): Promise<string> {
  const socket = connect(address);
  const giveUp = () => {
    socket.destroy();
    throw new ZarnError(HANGS, 'INSTANCE_HANGS');
  };
  try {
    return await withTimeout(text(socket), REPLY_TIMEOUT_MS, giveUp);
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ECONNREFUSED') await removeStaleSocket(address);
    // Windows keeps ordinary programs from talking to one with an administrator's rights.
    else if (code === 'EPERM') throw new ZarnError(ELEVATED, 'INSTANCE_ELEVATED');
    else if (code !== 'ENOENT' && code !== 'ECONNRESET') throw error;
    return '';
  }
}

/**
 * Removes the socket file left by a killed process. This takes a lock: a concurrent launch could otherwise delete the
 * replacement socket, and both processes would use the data directory.
 */
async function removeStaleSocket(address: string): Promise<void> {
  // An abstract socket has no file and is released however the process exits.
  const lock = createServer().listen(`\0${address}`);
  try {
    await once(lock, 'listening');
    // Give a launch that has just created the file time to listen on it.
    await delay(RETRY_MS);
    if (!(await isListening(address))) await rm(address, { force: true });
  } catch (error) {
    if (errorCode(error) !== 'EADDRINUSE') throw error;
  } finally {
    lock.close();
  }
}

async function isListening(address: string): Promise<boolean> {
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
