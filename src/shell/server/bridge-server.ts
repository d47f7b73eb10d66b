import { setImmediate } from 'node:timers/promises';
import type { WebSocket } from 'ws';
import {
  type BridgeErrorRecord,
  type BridgeHandlers,
  type Broadcast,
  type Frame,
  IPC,
  PUSH_CHANNELS,
} from '#shared/bridge/contract';
import { errorCode, errorMessage } from '#shared/lib/errors';

type Operation = (...args: unknown[]) => unknown;

/** Wraps a call and returns its result. The core uses it to time calls. */
export type TrackCall = (channel: string, run: () => unknown) => unknown;

/** Handles the page's calls and sends pushes. Both use one socket, so their order is preserved. */
export class BridgeServer {
  readonly #log: { warn(message: string): void };
  readonly #sockets = new Set<WebSocket>();
  #open!: (operations: Map<string, Operation>) => void;
  readonly #operations = new Promise<Map<string, Operation>>((resolve) => {
    this.#open = resolve;
  });

  constructor(log: { warn(message: string): void }) {
    this.#log = log;
  }

  /** Starts handling calls, including those received earlier. */
  serve(handlers: BridgeHandlers, track: TrackCall): void {
    this.#open(listOperations(handlers, track));
  }

  accept(socket: WebSocket): void {
    this.#sockets.add(socket);
    socket.on('close', () => this.#sockets.delete(socket));
    socket.on('message', (data) => {
      this.#handleCall(socket, String(data)).catch(() => socket.close());
    });
    // `close` always follows `error`.
    socket.on('error', () => undefined);
  }

  readonly broadcast: Broadcast = (channel, payload) => {
    const text = toText({ push: channel, data: payload });
    for (const socket of this.#sockets) socket.send(text);
  };

  async #handleCall(socket: WebSocket, text: string): Promise<void> {
    const { id, op, args } = JSON.parse(text) as { id: number; op: string; args: unknown[] };
    let reply: string;
    try {
      const operation = (await this.#operations).get(op);
      if (!operation) throw new Error(`unknown operation ${op}`);
      // JSON has no undefined, so an omitted argument arrives as null.
      const value = await operation(...args.map((arg) => arg ?? undefined));
      reply = toText({ id, value: hasLongContent(value) ? await sendContent(socket, id, value) : value });
    } catch (error) {
      const record = toErrorRecord(error);
      // Errors with a code are expected. Log the stack of the others, since the page only gets the message.
      const detail = error instanceof Error ? error.stack : record.message;
      if (!record.code) this.#log.warn(`[bridge] ${op} 失败: ${detail}`);
      reply = toText({ id, error: record });
    }
    socket.send(reply);
  }
}

const SLICE_CHARS = 1024 * 1024;

function hasLongContent(value: unknown): value is { content: string } {
  const { content } = Object(value) as { content?: unknown };
  return typeof content === 'string' && content.length > SLICE_CHARS;
}

/** Sends a file's content in slices, since one frame would block both sides. Returns the rest of the value. */
async function sendContent(socket: WebSocket, id: number, { content, ...rest }: { content: string }): Promise<object> {
  for (let at = 0; at < content.length && socket.readyState === socket.OPEN; at += SLICE_CHARS) {
    await new Promise((resolve) => socket.send(toText({ id, slice: content.slice(at, at + SLICE_CHARS) }), resolve));
    // A write that completes at once doesn't let other work run.
    await setImmediate();
  }
  return rest;
}

function toText(frame: Frame): string {
  return JSON.stringify(frame);
}

function listOperations(handlers: BridgeHandlers, track: TrackCall): Map<string, Operation> {
  const pushes = new Set<string>(PUSH_CHANNELS);
  const operations = new Map<string, Operation>();
  for (const [area, channels] of Object.entries(IPC)) {
    const owner = handlers[area as keyof BridgeHandlers] as unknown as Record<string, Operation>;
    for (const [name, channel] of Object.entries(channels)) {
      if (!pushes.has(channel)) operations.set(channel, (...args) => track(channel, () => owner[name]!(...args)));
    }
  }
  return operations;
}

function toErrorRecord(error: unknown): BridgeErrorRecord {
  const { nativeStatus } = Object(error) as { nativeStatus?: unknown };
  return {
    message: errorMessage(error),
    code: errorCode(error),
    nativeStatus: typeof nativeStatus === 'number' ? nativeStatus : undefined,
  };
}
