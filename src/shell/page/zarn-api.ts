import { IPC, PUSH_CHANNELS, type ZarnApi } from '#shared/bridge/contract';
import type { BridgeClient } from './bridge-client.ts';
import { callHoldingFiles } from './held-files.ts';

type Listener = (payload: unknown) => void;

/** Builds one object per area, with a function for each operation and an `on…` subscriber for each push. */
export function createZarnApi(client: Pick<BridgeClient, 'call' | 'subscribe'>): ZarnApi {
  const pushes = new Set<string>(PUSH_CHANNELS);
  const areas = Object.entries(IPC).map(([area, channels]) => {
    const members = Object.entries(channels).map(([name, channel]) => {
      const call = (...args: unknown[]) => callHoldingFiles(args, (sent) => client.call(channel, sent));
      if (!pushes.has(channel)) return [name, call];
      const subscription = `on${name.charAt(0).toUpperCase()}${name.slice(1)}`;
      return [subscription, (listener: Listener) => client.subscribe(channel, listener)];
    });
    return [area, Object.freeze(Object.fromEntries(members))];
  });
  return Object.freeze(Object.fromEntries(areas)) as ZarnApi;
}
