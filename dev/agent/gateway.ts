/*
 * Answers requests and pushes events for all connected clients. Both the pipe and the WebSocket
 * hand their clients to the same `accept`, which adds them to a shared set and routes their frames
 * to `respond`. That looks up the method among those of the scheduler and the diff watcher, and
 * turns its result or error into a response. If there are phone credentials, the phone channel
 * runs alongside with the same agent link.
 */
import { WebSocketServer } from 'ws';
import { errorCode, errorMessage } from '#shared/lib/errors';
import type { Dialect } from '../dialect.ts';
import { AgentLink } from './agent-link.ts';
import { rewordGatewayResult } from './alternate-jobs.ts';
import { servePipe, type AcceptClient } from './channel.ts';
import type { Send } from './frames.ts';
import { watchDiffs } from './git-diff.ts';
import { log } from './log.ts';
import { PhoneChannel } from './phone/phone-channel.ts';
import { connectToRelay } from './phone/relay-link.ts';
import { Scheduler } from './scheduler.ts';
import type { Secrets } from './secrets.ts';

interface Request {
  type: string;
  id: string;
  method: string;
  params?: Record<string, unknown>;
}

type Methods = Record<string, (params: Record<string, unknown>) => object | Promise<object>>;

/** Runs the scheduler and serves the desktop app over a pipe and a loopback WebSocket. */
export function runGateway({ e2aToken: token, pipes, localAuth }: Secrets, workspace: string, dialect: Dialect): void {
  const desktops = new Set<Send>();
  // Goes to every client in the set, whichever door it came through and whatever it asked for.
  const push = (event: string, payload: object) => desktops.forEach((send) => send({ type: 'event', event, payload }));
  const agent = new AgentLink(pipes?.agentE2a ?? '', token);
  const methods: Methods = { ...new Scheduler({ workspace, agent, dialect, push }).methods, ...watchDiffs(push) };

  // Turns whatever a method throws into a response with `ok: false`. In the alternate dialect a
  // success has no `ok`, so clients must test for false, not for a missing true.
  const respond = async ({ id, method, params = {} }: Request): Promise<object> => {
    try {
      // Ignores inherited names such as `toString`, which would otherwise pass as methods.
      const run = Object.hasOwn(methods, method) ? methods[method] : undefined;
      if (!run) throw new Error(`unknown method ${method}`);
      const result = await run(params);
      if (dialect === 'usual') return { type: 'res', id, ok: true, payload: result };
      return { type: 'res', id, payload: rewordGatewayResult(method, result) };
    } catch (error) {
      return { type: 'res', id, ok: false, error: errorMessage(error), code: errorCode(error) };
    }
  };
  const accept: AcceptClient = (send) => {
    desktops.add(send);
    // Requests aren't queued: a slow one can be answered after a later one, so clients must match
    // responses by `id`.
    return { onFrame: (frame) => void respond(frame as Request).then(send), onClose: () => desktops.delete(send) };
  };

  servePipe(pipes?.cron, token, accept);
  serveWebPort(Number(process.env.WEB_PORT), token, accept);
  if (localAuth) {
    // The channel may come through either door.
    const pipe = dialect === 'usual' ? pipes?.relay : undefined;
    // `phone` and `send` need each other. The callback may use `phone` before its declaration only
    // because it runs later; a frame delivered before `connectToRelay` returns would hit an
    // uninitialized constant.
    const send = connectToRelay({ workspace, localAuth, pipe, onFrame: (frame) => phone.handle(frame) });
    const phone: PhoneChannel = new PhoneChannel({ agent, agentId: localAuth.agentId, dialect, send });
  }
}

function serveWebPort(port: number, token: string, accept: AcceptClient): void {
  // An unset variable arrives as NaN, which is falsy like 0, so there is no WebSocket then.
  if (!port) return;
  const server = new WebSocketServer({
    host: '127.0.0.1',
    port,
    // The token is checked during the handshake, so unlike on the pipe no authentication frame is
    // needed and the acknowledgement can be sent at once.
    verifyClient: ({ req }: { req: { headers: { authorization?: string } } }) =>
      req.headers.authorization === `Bearer ${token}`,
  });
  server.on('error', (error) => log(`gateway: ${error.message}`));
  server.on('connection', (socket) => {
    const send: Send = (frame) => socket.send(JSON.stringify(frame));
    const client = accept(send);
    socket.on('message', (data) => client.onFrame(JSON.parse(String(data))));
    socket.on('close', () => client.onClose());
    send({ type: 'event', event: 'connection.ack' });
  });
}
