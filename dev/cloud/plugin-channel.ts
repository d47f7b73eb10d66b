import { WebSocketServer } from 'ws';
import type { CloudControl } from './control.ts';
import { findHolder } from './holder.ts';
import { type CloudModule, requestUrl } from './http.ts';
import type { TicketOffice } from './tickets.ts';

export const PLUGIN_CHANNEL_PATH = '/plugins/mcp/run';

/** Stands for the cloud's plug-ins: says back what it is told. */
export function createPluginChannel(tickets: TicketOffice, control: CloudControl): CloudModule {
  const sockets = new WebSocketServer({ noServer: true });
  return {
    handle: () => false,
    upgrade(request, socket, head) {
      const { pathname } = requestUrl(request);
      if (pathname !== PLUGIN_CHANNEL_PATH) return false;
      control.requests[pathname] = (control.requests[pathname] ?? 0) + 1;
      const status = control.failNext[pathname] ?? (findHolder(request, tickets) ? undefined : 401);
      delete control.failNext[pathname];
      if (status) socket.end(`HTTP/1.1 ${status} Refused\r\nContent-Length: 0\r\nConnection: close\r\n\r\n`);
      else {
        sockets.handleUpgrade(request, socket, head, (client) => {
          client.on('message', (data, isBinary) => client.send(data, { binary: isBinary }));
        });
      }
      return true;
    },
  };
}
