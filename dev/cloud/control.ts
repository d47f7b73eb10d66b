import { setTimeout as sleep } from 'node:timers/promises';
import type { Dialect } from '../dialect.ts';
import { type CloudModule, readJson, requestUrl, sendJson } from './http.ts';
import { defineService, type ServiceDeps } from './service.ts';

export interface RequestControl {
  /** The HTTP status with which the next request to a path fails, once. */
  failNext: Record<string, number>;
  /** What the response to a path waits for: a number of milliseconds, or a promise. */
  delays: Record<string, number | Promise<void>>;
  /** Number of requests received, by path. */
  requests: Record<string, number>;
  /** How the services speak, where a protocol allows two forms. */
  dialect: Dialect;
}

/** Counts every request, injects delays and failures, and serves "/control". */
export const controlService = defineService({
  control: (): RequestControl => ({ failNext: {}, delays: {}, requests: {}, dialect: 'usual' }),
  create: createControlModule,
});

function createControlModule({ control }: ServiceDeps<RequestControl>): CloudModule {
  return {
    async handle(request, response) {
      const { pathname } = requestUrl(request);
      if (pathname === '/control') {
        if (request.method === 'POST') Object.assign(control, await readJson(request));
        sendJson(response, 200, control);
        return true;
      }
      control.requests[pathname] = (control.requests[pathname] ?? 0) + 1;
      const status = control.failNext[pathname];
      delete control.failNext[pathname];
      const delay = control.delays[pathname] ?? 0;
      await (typeof delay === 'number' ? sleep(delay) : delay);
      if (status === undefined) return false;
      const text = 'Failure injected by failNext';
      sendJson(response, status, {
        error: 'temporarily_unavailable',
        error_description: text,
        code: 'FAILED',
        desc: text,
      });
      return true;
    },
  };
}
