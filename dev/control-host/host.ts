import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { connect, createServer, type Socket } from 'node:net';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type Fields, fieldsOf } from '#shared/lib/fields';
import { encodeFrame, FrameDecoder } from '#shared/lib/frame-codec';
import type { HostFiles } from './host-files.ts';

export const HOST_PROTOCOL = 1;
const EXIT_LOCKED = 3;
const OWNER_CHECK_MS = 500;
/** Turns of the event loop in which a connection is accepted and read. */
const TURNS_TO_READ = 5;

/** The pipe doubles as the single-instance lock. */
export async function runHost(files: HostFiles, pipePath: string, ownerPid: number): Promise<void> {
  const { ZARN_DA_TOKEN: token, ZARN_HOST_HWND: hwnd, ZARN_HOST_BOUNDS: bounds } = process.env;
  if (!token) throw new Error('ZARN_DA_TOKEN is not set');
  if (files.mode === 'locked' || (await isInUse(pipePath))) process.exit(EXIT_LOCKED);
  // A host that was killed leaves its socket file behind.
  if (process.platform !== 'win32') rmSync(pipePath, { force: true });
  await once(createServer((socket) => serve(files, token, socket)).listen(pipePath), 'listening');
  files.record('listening', { ownerPid, hwnd, bounds });
  // On a busy machine, it may not have had time to read the last request before it is ended.
  process.once('SIGTERM', async () => {
    for (let turn = 0; turn < TURNS_TO_READ; turn += 1) await nextTurn();
    process.exit(0);
  });
  console.log('host ready');
  setInterval(() => {
    if (!isAlive(ownerPid)) process.exit(0);
  }, OWNER_CHECK_MS);
}

function serve(files: HostFiles, token: string, socket: Socket): void {
  const decoder = new FrameDecoder();
  let isAuthenticated = false;
  socket.on('error', () => socket.destroy());
  socket.on('data', (chunk: Buffer) => {
    try {
      for (const frame of decoder.feed(chunk).map(fieldsOf)) {
        if (isAuthenticated) handle(files, frame, socket);
        else if (frame.type === 'auth' && frame.token === token) isAuthenticated = true;
        else throw new Error('Not authenticated');
      }
    } catch {
      files.record('rejected');
      socket.destroy();
    }
  });
}

function handle(files: HostFiles, { type, id, ttlMs }: Fields, socket: Socket): void {
  if (type === 'session-stop') files.record(type, { id });
  if (type !== 'mint-client-token') return;
  const { mode } = files;
  const token = `client-${randomUUID()}`;
  files.record('mint', { ttlMs, token });
  if (mode === 'no-answer') return;
  const expiresAt = Date.now() + (mode === 'expired-token' ? -1000 : Number(ttlMs));
  const result =
    mode === 'refuse' ? { ok: false } : { ok: true, token, expiresAt, hostPid: process.pid, protocol: HOST_PROTOCOL };
  socket.write(encodeFrame({ type: 'result', id: mode === 'wrong-id' ? 'another' : id, ...result }));
}

async function isInUse(pipePath: string): Promise<boolean> {
  const socket = connect(pipePath);
  try {
    await once(socket, 'connect');
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
