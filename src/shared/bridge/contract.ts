// The bridge files are bundled into the page's bridge script, so they import only types from outside this folder.
import * as AREAS from './areas.ts';
import type { Operation, Push } from './define.ts';

type Areas = typeof AREAS;
type Area = keyof Areas;

type OperationsOf<T> = {
  [K in keyof T as T[K] extends Operation ? K : never]: T[K] extends Operation<infer F> ? F : never;
};
type PushesOf<T> = { [K in keyof T as T[K] extends Push ? K : never]: T[K] extends Push<infer P> ? P : never };

/** The signature of every operation, by area. */
export type Operations = { [A in Area]: OperationsOf<Areas[A]> };

/** The payload of every push, by area. */
export type Pushes = { [A in Area]: PushesOf<Areas[A]> };

type ChannelTable = { readonly [A in Area]: { readonly [K in keyof Areas[A]]: `${A}.${K & string}` } };

/** The channel name of every operation and push: `IPC.cron.list` is "cron.list". */
export const IPC = Object.fromEntries(
  Object.entries(AREAS).map(([area, entries]) => [
    area,
    Object.fromEntries(Object.keys(entries).map((name) => [name, `${area}.${name}`])),
  ]),
) as ChannelTable;

export const PUSH_CHANNELS = Object.entries(AREAS).flatMap(([area, entries]) =>
  Object.entries<Operation | Push>(entries).flatMap(([name, { kind }]) => (kind === 'push' ? `${area}.${name}` : [])),
) as readonly PushChannel[];

type ValueOf<T> = T[keyof T];
export type PushChannel = ValueOf<{ [A in Area]: `${A}.${keyof Pushes[A] & string}` }>;

export type PushPayload<C extends PushChannel> = C extends `${infer A extends Area}.${infer K}`
  ? Pushes[A][K & keyof Pushes[A]]
  : never;

/** Sends a push to the window. */
export type Broadcast = <C extends PushChannel>(channel: C, payload: PushPayload<C>) => void;

/** A `File` can't be sent over the bridge, so the core receives a handle to it instead. */
export interface HeldFile {
  heldFile: number;
}
type Received<P> = { [I in keyof P]: P[I] extends File ? HeldFile : P[I] };

/** The core's handlers for one area. A handler may return synchronously. */
export type AreaHandlers<A extends Area> = {
  [K in keyof Operations[A]]: Operations[A][K] extends (...args: infer P) => Promise<infer R>
    ? (...args: Received<P>) => R | Promise<R>
    : never;
};

/** The handlers of all areas. A missing handler is a compile error. */
export type BridgeHandlers = { [A in Area]: AreaHandlers<A> };

type Subscriptions<A extends Area> = {
  [K in keyof Pushes[A] as `on${Capitalize<K & string>}`]: (listener: (payload: Pushes[A][K]) => void) => () => void;
};

/** The page's global `zarn` object. */
export type ZarnApi = { [A in Area]: Operations[A] & Subscriptions<A> };

export type Frame =
  | { id: number; op: string; args: unknown[] }
  | { id: number; value: unknown }
  // A piece of a reply's long `content`. The reply follows its pieces, without that field.
  | { id: number; slice: string }
  | { id: number; error: BridgeErrorRecord }
  | { push: string; data: unknown };

export interface BridgeErrorRecord {
  message: string;
  code?: string;
  nativeStatus?: number;
}

/** Prefix of the JSON error record in the message of a failed call. */
export const BRIDGE_ERROR_MARKER = 'ZARN_ERR::';
