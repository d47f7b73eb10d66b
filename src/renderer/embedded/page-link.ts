import { EMBEDDED_PATH, type EmbeddedCommand, type EmbeddedEvent } from '#shared/desktop/embedded';
import { zarn } from '../bridge/zarn.ts';

export interface PageLink {
  send(command: EmbeddedCommand): void;
  /** Closes the connection and the page. */
  close(): void;
}

export interface PageLinkEvents {
  onEvent(event: EmbeddedEvent): void;
  onPicture(picture: Blob): void;
}

/** Opens an embedded web page. Commands sent before the connection is ready are queued. */
export function openPageLink(partition: string, { onEvent, onPicture }: PageLinkEvents): PageLink {
  const waiting: string[] = [];
  let socket: WebSocket | undefined;
  let isClosed = false;

  const connect = async () => {
    const ticket = await zarn.embedded.open(partition);
    if (isClosed) return;
    socket = new WebSocket(`ws://${location.host}${EMBEDDED_PATH}`, ticket);
    socket.onopen = () => {
      for (const text of waiting.splice(0)) socket?.send(text);
    };
    socket.onmessage = ({ data }: MessageEvent<Blob | string>) => {
      if (isClosed) return;
      if (typeof data === 'string') onEvent(JSON.parse(data) as EmbeddedEvent);
      else onPicture(data);
    };
    socket.onclose = () => {
      if (!isClosed) onEvent({ type: 'gone', reason: 'disconnected' });
    };
  };
  connect().catch((error: unknown) => {
    if (!isClosed) onEvent({ type: 'gone', reason: String(error) });
  });

  return {
    send(command) {
      const text = JSON.stringify(command);
      if (socket?.readyState === WebSocket.OPEN) socket.send(text);
      else waiting.push(text);
    },
    close() {
      isClosed = true;
      socket?.close();
    },
  };
}
