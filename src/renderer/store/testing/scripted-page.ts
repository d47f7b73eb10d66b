import {
  type AreaHandlers,
  BRIDGE_ERROR_MARKER,
  IPC,
  type Operations,
  PUSH_CHANNELS,
  type PushChannel,
  type PushPayload,
  type ZarnApi,
} from '#shared/bridge/contract';
import { errorCode, errorMessage } from '#shared/lib/errors';

export type ScriptedHandlers = { [A in keyof Operations]?: Partial<AreaHandlers<A>> };

type Listener = (payload: unknown) => void;

/** An in-process bridge API. Responses and pushes keep their order, as on the real bridge. */
export function createScriptedPage(handlers: ScriptedHandlers) {
  const listeners = new Map<string, Set<Listener>>(PUSH_CHANNELS.map((channel) => [channel, new Set()]));

  async function call(area: string, name: string, args: unknown[]): Promise<unknown> {
    const handler = (handlers as Record<string, Record<string, (...args: unknown[]) => unknown>>)[area]?.[name];
    if (!handler) throw new Error(`the scripted core has no ${area}.${name}`);
    try {
      return structuredClone(await handler(...structuredClone(args)));
    } catch (error) {
      const record = { message: errorMessage(error), code: errorCode(error) };
      throw new Error(BRIDGE_ERROR_MARKER + JSON.stringify(record), { cause: error });
    }
  }

  const member = (area: string, name: string, channel: string) => {
    const subscribed = listeners.get(channel);
    if (!subscribed) return [name, (...args: unknown[]) => call(area, name, args)] as const;
    const subscribe = (listener: Listener) => {
      subscribed.add(listener);
      return () => subscribed.delete(listener);
    };
    return [`on${name.charAt(0).toUpperCase()}${name.slice(1)}`, subscribe] as const;
  };
  const areas = Object.entries(IPC).map(([area, channels]) => {
    const members = Object.entries(channels).map(([name, channel]) => member(area, name, channel));
    return [area, Object.fromEntries<unknown>(members)];
  });

  return {
    zarn: Object.fromEntries(areas) as ZarnApi,
    push<C extends PushChannel>(channel: C, payload: PushPayload<C>): void {
      for (const listener of listeners.get(channel)!) listener(structuredClone(payload));
    },
  };
}
