import { setTimeout as sleep } from 'node:timers/promises';
import type { TaskReport } from './billing.ts';
import type { ReceivedFeedback } from './feedback.ts';
import { type CloudModule, readJson, requestUrl, sendJson } from './http.ts';

/** Steers the answers of all services. Over the wire: POST the fields to change to "/control". */
export interface CloudControl {
  /** By path: the HTTP status with which the next request fails, once. */
  failNext: Record<string, number>;
  /** By path: for how many milliseconds its answers are held back. */
  delays: Record<string, number>;
  accessTokenSeconds: number;
  credentialSeconds: number;
  /** Whether each refresh replaces the refresh token and ends the one before. */
  rotateRefreshTokens: boolean;
  /** Whether no credential is given for any access token, as if all had been revoked. */
  refuseAccessTokens: boolean;
  /** What turns are paid with. */
  points: number;
  isMember: boolean;
  /** What billing was told of turns, in order. */
  taskReports: TaskReport[];
  /** What users have told, and how they voted on answers. */
  feedback: ReceivedFeedback[];
  votes: Record<string, unknown>[];
  /** The newest release of the application; empty when there is none to know of. */
  updateVersion: string;
  /** What is wrong with its installer: half of it stays out, it isn't the one of the feed, or it comes unencrypted. */
  installerFault?: 'stalled' | 'changed' | 'unencrypted';
  /** What was complained of, as it came in. */
  complaints: Record<string, unknown>[];
  /** By path: how many requests came in. */
  requests: Record<string, number>;
}

export function createControl(): CloudControl {
  return {
    failNext: {},
    delays: {},
    accessTokenSeconds: 3600,
    credentialSeconds: 7 * 24 * 3600,
    rotateRefreshTokens: false,
    refuseAccessTokens: false,
    points: 1200,
    isMember: false,
    taskReports: [],
    feedback: [],
    votes: [],
    updateVersion: '',
    complaints: [],
    requests: {},
  };
}

/** Stands before all services: counts, delays and fails what they would answer. */
export function createControlModule(control: CloudControl): CloudModule {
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
      await sleep(control.delays[pathname] ?? 0);
      if (status === undefined) return false;
      const text = 'The control asked for this failure';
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
