import { EventEmitter, once } from 'node:events';
import { PassThrough } from 'node:stream';
import type { Fields } from '#shared/lib/fields';
import { encodeFrame, FrameDecoder } from '#shared/lib/frame-codec';
import type { SchedulingEnvironment } from '../cron/scheduling.ts';
import type { E2aRequestEnvelope } from '../link/frames.ts';
import type { AgentAttachment } from '../link/transport.ts';
import type { FileChecks } from '../turns/file-moderator.ts';

type Request = E2aRequestEnvelope & { params: Fields };

/** A fake agent on a real frame stream. Tests script its responses and failures. */
export class ScriptedAgent {
  readonly child = Object.assign(new EventEmitter(), {
    pid: 7,
    exitCode: null as number | null,
    signalCode: null,
    stdin: new PassThrough(),
    stdout: new PassThrough(),
  });
  readonly requests: Request[] = [];
  authFrames = 0;
  acknowledges = true;
  /** Automatic responses by method. */
  readonly responses: Record<string, Fields> = {
    'chat.capacity': { allowed: true, activeSessions: 0, limit: 3 },
    initialize: {},
    'agent.reload_config': {},
    'chat.interrupt': { success: true },
  };
  readonly #taken = new Set<Request>();
  readonly #arrivals = new EventEmitter();

  constructor() {
    const decoder = new FrameDecoder();
    this.child.stdin.on('data', (chunk: Buffer) => {
      for (const frame of decoder.feed(chunk)) this.#receive(frame as Request | { type: 'auth' });
    });
  }

  getAgent(): AgentAttachment {
    return { child: this.child, token: 'e2a_test' };
  }

  /** Waits for the next request with this method that the test hasn't consumed yet. */
  async next(method: string): Promise<Request> {
    for (;;) {
      const request = this.requests.find((candidate) => candidate.method === method && !this.#taken.has(candidate));
      if (request) {
        this.#taken.add(request);
        return request;
      }
      await once(this.#arrivals, 'request');
    }
  }

  accept(request: Request): void {
    this.event(request, 'chat.accepted');
  }

  event(request: Request, eventType: string, delta: Fields = {}): void {
    this.send(request, { body: { event_type: eventType, delta } });
  }

  finish(request: Request, result: Fields = {}): void {
    this.send(request, { is_final: true, body: { result } });
  }

  fail(request: Request, message: string, code?: string): void {
    this.send(request, { is_final: true, status: 'failed', body: { message, details: { code } } });
  }

  send(request: Request, frame: Fields): void {
    const { request_id, session_id } = request;
    this.write({ request_id, session_id, sequence: 1, is_final: false, ...frame });
  }

  write(...frames: (object | Buffer)[]): void {
    const chunks = frames.map((frame) => (Buffer.isBuffer(frame) ? frame : encodeFrame(frame)));
    this.child.stdout.write(Buffer.concat(chunks));
  }

  die(): void {
    this.child.exitCode = 1;
    this.child.emit('exit');
    this.child.stdout.destroy();
  }

  #receive(frame: Request | { type: 'auth' }): void {
    if ('type' in frame) {
      this.authFrames += 1;
      if (this.acknowledges) this.write({ type: 'event', event: 'connection.ack' });
      return;
    }
    this.requests.push(frame);
    const response = this.responses[frame.method];
    if (response) this.finish(frame, response);
    this.#arrivals.emit('request');
  }
}

/** File checks that accept every file. */
export const WITHOUT_FILE_CHECKS: FileChecks = {
  limits: { requireFile: async () => undefined, mayReachHost: async () => true },
  safety: { checkFile: async () => 'accept', isRejectedFilePath: () => false, recordFileReject: () => undefined },
  upload: async () => ({ ok: false, error: 'no cloud' }),
};

/** For tests that don't use scheduled tasks. */
export const WITHOUT_GATEWAY: SchedulingEnvironment = {
  recordsDir: '/nowhere',
  cronJobsPath: '/nowhere/cron_jobs.json',
  createCronRpc: () => Promise.reject(new Error('no gateway')),
  signal: new AbortController().signal,
  workspaces: {
    ensureCronWorkspace: () => Promise.reject(new Error('no workspaces')),
    releaseCronWorkspace: async () => undefined,
    releaseTaskFolder: async () => undefined,
    findProject: async () => undefined,
    pathExists: async () => false,
    resolveProjectDir: async () => undefined,
  },
};
