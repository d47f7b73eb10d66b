import { type ToolCall, ToolError, type ToolListeners, ToolServer, readJsonBody } from '#core/base';
import { type Fields, textOf } from '#shared/lib/fields';
import type { DriveLog } from '../rest/request.ts';
import type { DriveExecutor, ToolResult } from './skill-bridge.ts';

const TAG = '[cloud-drive-proxy]';
const MAX_BODY_BYTES = 1024 * 1024;

interface DriveApiProxyDeps extends ToolListeners {
  skillToken(): string | undefined;
  /** Returns the signed-in user's drive. */
  connect(): Promise<{
    executor: DriveExecutor;
    ensureAuthorization(): Promise<boolean>;
    baseUrl(): Promise<string>;
  }>;
  /** Rejects with a `ToolError` if the agent may not reach the URL. */
  requireHost(url: string): Promise<void>;
  logger?: DriveLog;
}

/** Tells only what this computer knows, also while the drive can't be reached. */
const HEALTH_PATH = '/drive/health';

type Route = [
  method: 'GET' | 'POST',
  run: (drive: DriveExecutor, input: Fields, signal: AbortSignal) => Promise<ToolResult>,
];

function required(input: Fields, name: string): string {
  const text = textOf(input[name]);
  if (!text) throw new ToolError(400, 'DRIVE_BAD_REQUEST', `缺少 ${name}`);
  return text;
}

const ROUTES = new Map<string, Route>([
  [HEALTH_PATH, ['GET', (drive) => drive.health()]],
  ['/drive/space', ['GET', (drive) => drive.space()]],
  ['/drive/list', ['POST', (drive, input) => drive.list(textOf(input.folderId), textOf(input.cursor))]],
  ['/drive/find', ['POST', (drive, input) => drive.find(required(input, 'name'), textOf(input.parentId))]],
  ['/drive/mkdir', ['POST', (drive, input) => drive.mkdir(required(input, 'name'), textOf(input.parentId))]],
  ['/drive/upload', ['POST', upload]],
  ['/drive/download', ['POST', download]],
  ['/drive/rename', ['POST', (drive, input) => drive.rename(required(input, 'fileId'), required(input, 'newName'))]],
  ['/drive/move', ['POST', move]],
]);

function upload(drive: DriveExecutor, input: Fields, signal: AbortSignal) {
  const file = {
    localPath: required(input, 'localPath'),
    name: textOf(input.name),
    parentId: textOf(input.parentId),
    dirName: textOf(input.dirName),
    overwrite: typeof input.overwrite === 'boolean' ? input.overwrite : undefined,
  };
  return drive.upload(file, signal);
}

function download(drive: DriveExecutor, input: Fields, signal: AbortSignal) {
  const file = {
    fileId: required(input, 'fileId'),
    destPath: required(input, 'destPath'),
    name: textOf(input.name),
    size: typeof input.size === 'number' ? input.size : null,
  };
  return drive.download(file, signal);
}

function move(drive: DriveExecutor, input: Fields) {
  return drive.move(required(input, 'fileId'), required(input, 'addParentFolder'), textOf(input.removeParentFolder));
}

/** The server through which the agent's skills use the drive without holding its credentials. */
export function createDriveApiProxy({
  skillToken,
  connect,
  requireHost,
  logger,
  ...listeners
}: DriveApiProxyDeps): ToolServer {
  async function handle({ request, path, signal }: ToolCall): Promise<object> {
    const [method, run] = ROUTES.get(path) ?? [];
    if (!run) {
      logger?.warn(`${TAG} 拒绝请求：path 不在白名单（${request.method} ${path}）`);
      throw new ToolError(404, 'PATH_NOT_ALLOWED', '云盘代理不支持该路径');
    }
    if (request.method !== method) throw new ToolError(405, 'METHOD_NOT_ALLOWED', `${path} 只接受 ${method}`);
    const body = await readJsonBody(request, { maxBytes: MAX_BODY_BYTES });
    if (!body.ok) throw new ToolError(body.status, 'DRIVE_BAD_REQUEST', body.message);

    const { executor, ensureAuthorization, baseUrl } = await connect();
    if (path !== HEALTH_PATH) await requireHost(await baseUrl());
    const attempt = () => {
      signal.throwIfAborted();
      return run(executor, body.fields, signal);
    };
    let result = await attempt();
    if (!result.ok && result.authFailed) {
      logger?.warn(`${TAG} 票据不可用，请 App 侧确保授权后重试一次（${path}）`);
      if (await ensureAuthorization().catch(() => false)) result = await attempt();
    }
    if (result.ok) return result;
    logger?.warn(`${TAG} ${path} 失败: ${result.error}`);
    if (result.authFailed) throw new ToolError(401, 'DRIVE_NOT_READY', '云空间暂时不可用，请稍后重试');
    throw new ToolError(502, 'DRIVE_UPSTREAM_ERROR', (await executor.findWrongId(body.fields)) ?? result.error);
  }

  return new ToolServer({
    ...listeners,
    tag: TAG,
    name: '云盘代理',
    token: skillToken,
    errors: {
      notReady: ['PROXY_NOT_READY', '云盘代理未就绪，请稍后重试'],
      badToken: ['SKILL_TOKEN_INVALID', '云盘代理鉴权失败'],
      internal: ['DRIVE_UPSTREAM_ERROR', '云盘代理内部错误'],
    },
    handle,
    log: logger,
  });
}
