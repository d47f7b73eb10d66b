/*
 * Lets a tool of the agent create scheduled jobs through the gateway's pipe. `gatewayAt` returns a
 * function that opens a connection, authenticates, sends one request and settles with its
 * response. `cronCreateJob` gets such a function from its context and fails if there is none.
 */
import { createConnection } from 'node:net';
import { localTimeZone } from '#shared/cron/cron-expression';
import { fieldsOf } from '#shared/lib/fields';
import { encodeFrame } from '#shared/lib/frame-codec';
import { readFrames } from './frames.ts';
import type { AskGateway, Tool } from './tool.ts';

/** Returns a client of the gateway's pipe, which uses one connection per request. */
export function gatewayAt(pipe: string | undefined, token: string): AskGateway | undefined {
  if (!pipe) return undefined;
  return (method, params) =>
    new Promise((resolve, reject) => {
      const socket = createConnection(pipe);
      // After a response, the `close` that follows `socket.end` also calls `reject`, which has no
      // effect on a settled promise.
      socket.on('error', reject).on('close', () => reject(new Error('网关已断开')));
      // The token must be in the first frame, or the server drops the connection. The request can
      // follow at once, since frames are handled in order.
      socket.write(encodeFrame({ type: 'auth', token }));
      // A fixed id is enough because a connection carries a single request.
      socket.write(encodeFrame({ type: 'req', id: '1', method, params }));
      readFrames(socket, (frame) => {
        const { type, ok, payload, error } = fieldsOf(frame);
        // Skips the acknowledgement and any event that the gateway pushes to its clients
        // meanwhile.
        if (type !== 'res') return;
        // The alternate dialect leaves out that a request has succeeded.
        if (ok === false) reject(new Error(String(error)));
        else resolve(fieldsOf(payload));
        socket.end();
      });
    });
}

export const cronCreateJob: Tool = {
  description: 'Create a scheduled task. `description` is the prompt of each run, `cron_expr` has five fields.',
  parameters: { name: { type: 'string' }, description: { type: 'string' }, cron_expr: { type: 'string' } },
  required: ['name', 'description', 'cron_expr'],
  // Each run may use commands.
  permission: (_args, _context, permissions) => permissions.run,
  async run({ name, description, cron_expr }, { askGateway }) {
    if (!askGateway) throw new Error('定时任务不可用');
    const params = { name, description, cron_expr, timezone: localTimeZone(), targets: 'web', mode: 'agent' };
    const { job } = await askGateway('cron.job.create', params);
    return { output: JSON.stringify({ id: fieldsOf(job).id, name, cron_expr }) };
  },
};
