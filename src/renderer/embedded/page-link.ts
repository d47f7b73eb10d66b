import { EMBEDDED_PATH, type EmbeddedCommand, type EmbeddedEvent } from '#shared/desktop/embedded';
import { zarn } from '../bridge/zarn.ts';

export interface PageLink {
  send(command: EmbeddedCommand): void;
  /** Runs a script in the page as a user gesture, and returns its awaited value. */
  evaluate(script: string): Promise<unknown>;
  /** Asks the page whether leaving it would lose changes. */
  hasChanges(): Promise<boolean>;
  /** Gives the frames and events to a view, until the returned function is called. */
  watch(view: PageLinkEvents): () => void;
  /** Closes the connection and the page. */
  close(): void;
}

export interface PageLinkEvents {
  onEvent(event: EmbeddedEvent): void;
  onPicture(picture: Blob): void;
}

/** Opens an embedded web page. Commands sent before the connection is ready are queued. */
export function openPageLink(partition: string, listener: (event: EmbeddedEvent) => void): PageLink {
  const waiting: string[] = [];
  let socket: WebSocket | undefined;
  let isClosed = false;
  let view: PageLinkEvents | undefined;
  const requests = new Map<number, (result: { value?: unknown; error?: string }) => void>();
  let lastRequestId = 0;

  const failRequests = () => requests.forEach((settle) => settle({ error: 'the page is closed' }));
  const onEvent = (event: EmbeddedEvent) => {
    if (event.type === 'evaluated') return requests.get(event.id)?.(event);
    if (event.type === 'gone') failRequests();
    view?.onEvent(event);
    listener(event);
  };
  const send = (command: EmbeddedCommand) => {
    const text = JSON.stringify(command);
    if (socket?.readyState === WebSocket.OPEN) socket.send(text);
    else waiting.push(text);
  };

  const request = (command: { type: 'evaluate'; script: string } | { type: 'checkChanges' }) =>
    new Promise<unknown>((resolve, reject) => {
      const id = (lastRequestId += 1);
      requests.set(id, ({ value, error }) => {
        requests.delete(id);
        if (error === undefined) resolve(value);
        else reject(new Error(error));
      });
      send({ ...command, id });
    });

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
      else if (view) view.onPicture(data);
      else send({ type: 'drawn' });
    };
    socket.onclose = () => {
      if (!isClosed) onEvent({ type: 'gone', reason: 'disconnected' });
    };
  };
  connect().catch((error: unknown) => {
    if (!isClosed) onEvent({ type: 'gone', reason: String(error) });
  });

  return {
    send,
    evaluate: (script) => request({ type: 'evaluate', script }),
    hasChanges: async () => (await request({ type: 'checkChanges' })) === true,
    watch(next) {
      view = next;
      return () => {
        if (view === next) view = undefined;
      };
    },
    close() {
      isClosed = true;
      failRequests();
      socket?.close();
    },
  };
}
