/*
 * Accepts WebSocket connections on one path and sends each message back to its sender. Tests can
 * count the connection attempts in `control.requests` and refuse the next one through
 * `control.failNext`.
 */
import { WebSocketServer } from 'ws';
import { authenticate } from './authenticate.ts';
import type { RequestControl } from './control.ts';
import { type CloudModule, requestUrl } from './http.ts';
import { defineService, type ServiceDeps } from './service.ts';
import { refuseUpgrade } from './socket-endpoint.ts';

const PLUGIN_CHANNEL_PATH = '/plugins/mcp/run';

/** Stand-in for the cloud's plug-in channel: echoes every message. */
export const pluginChannelService = defineService({
  addresses: ({ wss }) => ({ pluginChannel: wss + PLUGIN_CHANNEL_PATH }),
  create: createPluginChannel,
});

function createPluginChannel({ tickets, control }: ServiceDeps<RequestControl>): CloudModule {
  const sockets = new WebSocketServer({ noServer: true });
  return {
    handle: () => false,
    upgrade(request, socket, head) {
      const { pathname } = requestUrl(request);
      if (pathname !== PLUGIN_CHANNEL_PATH) return false;
      // Counted before the checks, so refused attempts are included.
      control.requests[pathname] = (control.requests[pathname] ?? 0) + 1;
      // A planned failure wins over the ticket check, so even a valid ticket is refused. Deleting
      // the entry afterwards limits it to one attempt.
      const status = control.failNext[pathname] ?? (authenticate(request, tickets) ? undefined : 401);
      delete control.failNext[pathname];
      if (status) refuseUpgrade(socket, status);
      else {
        sockets.handleUpgrade(request, socket, head, (client) => {
          // `ws` may deliver text as a buffer too, so without the flag a text message could return
          // as a binary one.
          client.on('message', (data, isBinary) => client.send(data, { binary: isBinary }));
        });
      }
      return true;
    },
  };
}
