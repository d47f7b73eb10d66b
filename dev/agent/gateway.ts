import { WebSocketServer } from 'ws';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { AgentLink } from './agent-link.ts';
import { servePipe, type Welcome } from './channel.ts';
import type { Send } from './frames.ts';
import { watchDiffs } from './git-diff.ts';
import { log } from './log.ts';
import { Scheduler } from './scheduler.ts';
import type { Secrets } from './secrets.ts';

interface Request {
  type: string;
  id: string;
  method: string;
  params?: Record<string, unknown>;
}

type Methods = Record<string, (params: Record<string, unknown>) => object | Promise<object>>;

/** Keeps the scheduled jobs and serves the desktop's channel, on its pipe and on the port of this computer. */
export function runGateway({ e2aToken: token, pipes }: Secrets, workspace: string): void {
  const desktops = new Set<Send>();
  const push = (event: string, payload: object) => desktops.forEach((send) => send({ type: 'event', event, payload }));
  const agent = new AgentLink(pipes?.agentE2a ?? '', token);
  const methods: Methods = { ...new Scheduler({ workspace, agent, push }).methods, ...watchDiffs(push) };

  const answer = async ({ id, method, params = {} }: Request): Promise<object> => {
    try {
      const run = Object.hasOwn(methods, method) ? methods[method] : undefined;
      if (!run) throw new Error(`unknown method ${method}`);
      return { type: 'res', id, ok: true, payload: await run(params) };
    } catch (error) {
      return { type: 'res', id, ok: false, error: errorMessage(error), code: errorCode(error) };
    }
  };
  const welcome: Welcome = (send) => {
    desktops.add(send);
    return { onFrame: (frame) => void answer(frame as Request).then(send), onLeave: () => desktops.delete(send) };
  };

  servePipe(pipes?.cron, token, welcome);
  serveWebPort(Number(process.env.WEB_PORT), token, welcome);
}

function serveWebPort(port: number, token: string, welcome: Welcome): void {
  if (!port) return;
  const server = new WebSocketServer({
    host: '127.0.0.1',
    port,
    verifyClient: ({ req }: { req: { headers: { authorization?: string } } }) =>
      req.headers.authorization === `Bearer ${token}`,
  });
  server.on('error', (error) => log(`gateway: ${error.message}`));
  server.on('connection', (socket) => {
    const send: Send = (frame) => socket.send(JSON.stringify(frame));
    const visitor = welcome(send);
    socket.on('message', (data) => visitor.onFrame(JSON.parse(String(data))));
    socket.on('close', () => visitor.onLeave());
    send({ type: 'event', event: 'connection.ack' });
  });
}
