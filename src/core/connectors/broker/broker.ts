// A client sends one frame, {token, id, args, cwd}, and gets one back, {stdout, stderr, exitCode}.
// The client is resources/connector-host/host.cjs.
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { chmod } from 'node:fs/promises';
import { type Socket, createServer } from 'node:net';
import { isAbsolute, join } from 'node:path';
import { CONNECTOR_COMMAND_PREFIX, validConnectorId } from '#shared/connectors/ids';
import { errorMessage } from '#shared/lib/errors';
import { fieldsOf } from '#shared/lib/fields';
import { FrameDecoder, encodeFrame } from '#shared/lib/frame-codec';
import type { Platform } from '#shell';
import { refuse } from '../errors.ts';
import { commandFile, entryScript, shellScript, writeFresh } from './shims.ts';

const MAX_REQUEST_BYTES = 4 * 1024 * 1024;
const REQUEST_TIMEOUT_MS = 30_000;

export interface InvocationResult {
  stdout: string;
  stderr: string;
  exitCode: number;
}

export interface BrokerOptions {
  /** The folder of the shims. */
  root: string;
  platform: Pick<Platform, 'kind' | 'pipePath'>;
  onInvoke(id: string, args: string[], cwd: string, signal: AbortSignal): Promise<InvocationResult>;
}

export interface ConnectorCommandBroker {
  /** Writes the connector's command, and from then on accepts its requests. */
  writeShim(id: string, node: string, hostScript: string): void;
  close(): Promise<void>;
}

export async function startConnectorCommandBroker({
  root,
  platform,
  onInvoke,
}: BrokerOptions): Promise<ConnectorCommandBroker> {
  const address = platform.pipePath(`connectors:${randomBytes(16).toString('hex')}`);
  const token = randomBytes(32).toString('hex');
  /** The broker file of each registered connector. */
  const registered = new Map<string, string>();
  const clients = new Map<Socket, AbortController>();
  let closing: Promise<void> | undefined;

  async function execute(request: unknown, signal: AbortSignal): Promise<InvocationResult> {
    const { token: presented, id, args, cwd } = fieldsOf(request);
    if (typeof presented !== 'string' || !timingSafeEqual(digest(presented), digest(token))) {
      refuse('连接器命令通道已失效，请重新连接');
    }
    if (typeof id !== 'string' || !registered.has(id)) refuse('连接器尚未连接或已禁用');
    if (!Array.isArray(args) || !args.every((arg) => typeof arg === 'string') || typeof cwd !== 'string') {
      refuse('连接器命令参数无效');
    }
    return onInvoke(id, args, cwd, signal);
  }

  const server = createServer((socket) => {
    const controller = new AbortController();
    const decoder = new FrameDecoder(MAX_REQUEST_BYTES);
    const drop = () => void socket.destroy();
    const serve = (request: unknown) => {
      // A client may send several frames at once, but only the first counts.
      if (socket.listenerCount('data') === 0) return;
      socket.removeAllListeners('data').setTimeout(0);
      execute(request, controller.signal)
        .catch((error: unknown) => ({ stdout: '', stderr: `${errorMessage(error)}\n`, exitCode: 1 }))
        .then((result) => socket.end(encodeFrame(result)))
        .catch(drop);
    };
    clients.set(socket, controller);
    socket.setTimeout(REQUEST_TIMEOUT_MS, drop).on('error', drop);
    socket.on('data', (chunk: Buffer) => decoder.read(chunk, serve, drop));
    // The agent ends a command by killing its shim.
    socket.on('close', () => {
      clients.delete(socket);
      controller.abort();
    });
  });
  await once(server.listen(address).unref(), 'listening');
  // A connection that can't be accepted fails in its own shim, and must not end the core.
  server.on('error', () => undefined);
  if (platform.kind !== 'windows') await chmod(address, 0o600);

  async function shutDown(): Promise<void> {
    for (const [socket, controller] of clients) {
      controller.abort();
      socket.destroy();
    }
    // Closing the server also deletes its socket file.
    await new Promise((resolve) => server.close(resolve));
    for (const file of registered.values()) {
      try {
        if (fieldsOf(JSON.parse(readFileSync(file, 'utf8'))).token === token) rmSync(file);
      } catch {
        // Its token is useless now.
      }
    }
  }

  return {
    writeShim(id, node, hostScript) {
      if (closing) refuse('连接器命令通道已关闭');
      if (!validConnectorId(id)) refuse('连接器标识无效');
      if ([node, hostScript].some((path) => !isAbsolute(path) || /[\0\r\n"]/.test(path))) refuse('连接器宿主路径无效');
      const name = CONNECTOR_COMMAND_PREFIX + id;
      const command = join(root, name);
      mkdirSync(root, { recursive: true });
      writeFresh(`${command}.broker.json`, JSON.stringify({ version: 1, address, token, id }));
      writeFresh(`${command}.cjs`, entryScript(id, hostScript, `${name}.broker.json`));
      writeFresh(`${command}.cmd`, commandFile(node, `${command}.cjs`));
      writeFresh(command, shellScript(node, `${command}.cjs`), 0o700);
      registered.set(id, `${command}.broker.json`);
    },
    close: () => (closing ??= shutDown()),
  };
}

/** Gives tokens of any length the same length, which a constant-time comparison needs. */
function digest(token: string): Buffer {
  return createHash('sha256').update(token).digest();
}
