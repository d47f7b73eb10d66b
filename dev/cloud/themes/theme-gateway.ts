/*
 * Accepts theme uploads, deploys an uploaded theme to a bound device and reports on the deployment
 * task. Each request under the API path has its token recorded first, and then gets either a fault
 * or the result of upload() or call(). These return an object on success and a string as the
 * reason for a refusal, which become a 200 and a 400 reply. The steps build on each other through
 * `control`: a deployment needs the themeId of an upload, and a status query the taskId of a
 * deployment.
 */
import { createHash, randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { fieldsOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { THEME_PATHS, THEME_TOKEN_HEADER, THEME_TOKEN_INVALID, ZEDUV_AVUDUD_API_PATH } from '#shared/themes/protocol';
import { type CloudModule, readJson, requestUrl, sendHtml, sendJson } from '../http.ts';
import { defineService, type ServiceDeps } from '../service.ts';
import { BOUND_DEVICES } from './device-status.ts';

/**
 * A number is the HTTP status of the reply. The names select replies with a special body.
 */
type ThemeFault = 401 | 403 | 'token-code' | 500 | 'html-502' | 'not-object' | 'oversized';

interface ThemeControl {
  /** Each fails one request, after its body has been read. */
  nextFaults: ThemeFault[];
  /** The access token of every request. */
  tokens: string[];
  uploads: { themeId: string; req: unknown; fileName: string; size: number; sha256: string }[];
  deployments: { taskId: string; themeId: string; odid: string }[];
}

/** Takes themes and deploys them to the account's devices. */
export const themeService = defineService({
  control: (): { themes: ThemeControl } => ({ themes: { nextFaults: [], tokens: [], uploads: [], deployments: [] } }),
  addresses: ({ https }) => ({ themeGateway: https }),
  create: createThemeGateway,
});

function createThemeGateway({ tickets, control }: ServiceDeps<{ themes: ThemeControl }>): CloudModule {
  return {
    async handle(request, response) {
      const { pathname } = requestUrl(request);
      if (!pathname.startsWith(`${ZEDUV_AVUDUD_API_PATH}/`)) return false;
      // Keeps the leading slash, because the slice drops only the prefix; the THEME_PATHS values
      // are compared with it in this form.
      const path = pathname.slice(ZEDUV_AVUDUD_API_PATH.length);
      const { themes } = control;
      const token = String(request.headers[THEME_TOKEN_HEADER]);
      themes.tokens.push(token);
      // A request with a bad token takes nothing from the queue. With [500, 403] queued, a forged
      // token gets the token code, and the next two valid requests get 500 and 403.
      const fault = tickets.check(token, 'access') ? themes.nextFaults.shift() : 'token-code';
      if (fault) {
        // Replies once the body has been drained, so the client can finish sending. Without
        // resume(), `end` would not fire for a body that nobody reads.
        request.resume().once('end', () => sendFault(response, fault));
      } else {
        const result = path === THEME_PATHS.upload ? await upload(themes, request) : await call(themes, path, request);
        if (typeof result === 'string') sendJson(response, 400, { errorMessage: result });
        else sendJson(response, 200, { returnCode: '0', ...result });
      }
      return true;
    },
  };
}

/** Returns the reply's members, or the reason for a refusal. */
async function upload({ uploads }: ThemeControl, request: IncomingMessage): Promise<object | string> {
  const headers = { 'Content-Type': request.headers['content-type'] ?? '' };
  // Response serves as the multipart parser and needs the content type for the boundary. A body
  // that can't be parsed gives undefined and is refused below for its missing parts.
  const form = await new Response(await buffer(request), { headers }).formData().catch(() => undefined);
  const [req, file] = [form?.get('req'), form?.get('file')];
  if (!request.headers['content-length']) return 'Content-Length is missing';
  if (typeof req !== 'string' || !(file instanceof File)) return 'the parts req and file are required';
  const themeId = randomUUID();
  const sha256 = createHash('sha256')
    .update(new Uint8Array(await file.arrayBuffer()))
    .digest('hex');
  // The size and the hash let a test compare the received file with the sent one without its bytes
  // being kept.
  uploads.push({ themeId, req: fieldsOf(parseJson(req)), fileName: file.name, size: file.size, sha256 });
  return { themeId };
}

async function call(
  { uploads, deployments }: ThemeControl,
  path: string,
  request: IncomingMessage,
): Promise<object | string> {
  const { themeId, odid, taskId } = await readJson(request);
  // Requires exactly 32 lowercase hex digits. Uploads don't come through here, so this check
  // doesn't apply to them.
  if (!/^[0-9a-f]{32}$/.test(String(request.headers['x-quov-trace-id']))) return 'x-quov-trace-id is invalid';
  // A task has no progress of its own: it counts as applied as soon as its deployment is recorded.
  if (path === THEME_PATHS.status)
    return deployments.some((task) => task.taskId === taskId) ? { status: 'applied' } : 'unknown task';
  if (path !== THEME_PATHS.deploy) return 'unknown path';
  const theme = uploads.find((candidate) => candidate.themeId === themeId);
  const device = BOUND_DEVICES.find(({ mobileDeviceId, isForbidden }) => mobileDeviceId === odid && !isForbidden);
  // If both are wrong, the theme is the reason given.
  if (!theme || !device) return theme ? 'the device is unknown or forbidden' : 'unknown theme';
  const task = { taskId: randomUUID(), themeId: theme.themeId, odid: device.mobileDeviceId };
  deployments.push(task);
  return { taskId: task.taskId };
}

function sendFault(response: ServerResponse, fault: ThemeFault): void {
  switch (fault) {
    case 'token-code':
      return sendJson(response, 200, { returnCode: THEME_TOKEN_INVALID });
    case 500:
      return sendJson(response, 500, { message: 'internal error' });
    case 'html-502':
      return sendHtml(response, '<html>\n  <h1>502 Bad Gateway</h1>\n</html>', 502);
    case 'not-object':
      return sendJson(response, 200, '[]');
    case 'oversized':
      // 9 * 1024 * 1024 makes 9,437,184 characters of padding.
      return sendJson(response, 200, { padding: 'x'.repeat(9 * 1024 * 1024) });
    default:
      return sendJson(response, fault, { errorMessage: 'token expired' });
  }
}
