/*
 * Maps the theme paths to the gateway service and the device service, and turns their failures
 * into tool errors with an HTTP status. A call passes the path, method and host checks before its
 * handler reads the body. JSON calls are forwarded with their parsed body, whereas an upload is
 * first split into its JSON prefix and a temporary file. Both services are created once per set of
 * routes, so the device service keeps its state between calls until `reset`.
 */
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { type MarketAccount, callWithMarketAuth } from '#core/account';
import {
  type Log,
  type NetworkRoutes,
  type ServiceAddresses,
  type ToolCall,
  ToolError,
  type ZoneAddresses,
  removePath,
} from '#core/base';
import type { AgentLimits } from '#core/runtime';
import { errorCode, errorMessage } from '#shared/lib/errors';
import type { Fields } from '#shared/lib/fields';
import { THEME_PATHS } from '#shared/themes/protocol';
import { ThemeDeviceService } from './device-service.ts';
import { DeviceStatusError, queryMobileDevices } from './device-status.ts';
import { type ThemeFailureCode, ThemePipeFailure, ZeduvAvududService } from './gateway-service.ts';
import { MAX_JSON_BYTES, parseJsonObject, readJsonBody, readPrefix, sanitizeFileName } from './request-readers.ts';

const MAX_THEME_BYTES = 512 * 1024 * 1024;
const BAD_REQUEST = 'THEME_BAD_REQUEST';

/**
 * The `Record` type makes the compiler demand a status for each new failure code.
 */
const STATUSES: Record<ThemeFailureCode, number> = {
  LOGIN_REQUIRED: 403,
  AT_INVALID: 403,
  UPSTREAM_REJECTED: 502,
  UPSTREAM_ERROR: 502,
};

/**
 * The zone and its addresses are functions because they are read again for each call, so a change
 * of zone takes effect without new routes.
 */
export interface ThemeDeps {
  log: Log;
  runtime: { limits: Pick<AgentLimits, 'requireHost'> };
  routes: NetworkRoutes;
  account: MarketAccount;
  services: Pick<ServiceAddresses, 'zones' | 'themeGatewayHosts'>;
  addresses(): Pick<ZoneAddresses, 'themeGateway' | 'deviceStatus'>;
  accessZone(): string;
  loginAccessToken(force: boolean): Promise<string | null>;
}

/**
 * GET /theme/health; POST /theme/devices, /theme/deploy and /theme/status with JSON; and POST /theme/upload, whose body
 * is `x-zarn-req-length` bytes of JSON followed by the file. `x-zarn-theme-prefix` selects another known gateway.
 */
export function createThemeRoutes(deps: ThemeDeps) {
  const { gateway, devices } = createServices(deps);
  const prefixOf = (request: IncomingMessage) => headerOf(request, 'x-zarn-theme-prefix');
  const forward =
    (path: string) =>
    async ({ request, signal }: ToolCall) => ({
      data: await gateway.request(path, await readJsonBody(request).catch(refuseBody), prefixOf(request), signal),
    });

  async function listDevices({ request }: ToolCall): Promise<object> {
    const { refresh } = await readJsonBody(request).catch(refuseBody);
    // Only the JSON value `true` forces a refresh; the string "true" doesn't.
    const result = await devices.listBoundDevices(refresh === true);
    if (!result.ok) throw new ToolError(result.code === 'NOT_LOGGED_IN' ? 403 : 502, result.code, result.message);
    return result;
  }

  const routes = new Map<string, (call: ToolCall) => Promise<object>>([
    ['/theme/health', async () => devices.health()],
    ['/theme/devices', listDevices],
    ['/theme/upload', async (call) => ({ data: await upload(gateway, call, prefixOf(call.request)) })],
    ['/theme/deploy', forward(THEME_PATHS.deploy)],
    ['/theme/status', forward(THEME_PATHS.status)],
  ]);

  async function handle(call: ToolCall): Promise<object> {
    const { request, path } = call;
    const route = routes.get(path);
    if (!route) throw new ToolError(404, BAD_REQUEST, '主题代理不支持该路径');
    const method = path === '/theme/health' ? 'GET' : 'POST';
    if (request.method !== method) throw new ToolError(405, BAD_REQUEST, `${path} 只接受 ${method}`);
    const { themeGateway = '', deviceStatus = '' } = deps.addresses();
    // The gateway service may fall back from a refused prefix to the zone's gateway, so both
    // addresses have to pass the host limits.
    const addresses = path === '/theme/devices' ? [deviceStatus] : [prefixOf(request) ?? '', themeGateway];
    // Runs before the route, so a rejection here ends the call before its body is read or anything
    // is sent.
    for (const url of addresses) await deps.runtime.limits.requireHost(url);
    try {
      return { ok: true, ...(await route(call)) };
    } catch (error) {
      // Only gateway failures need a status here; other errors, such as the `ToolError` of a
      // refused body, pass unchanged.
      throw error instanceof ThemePipeFailure ? new ToolError(STATUSES[error.code], error.code, error.message) : error;
    }
  }

  return { handle, reset: () => devices.reset() };
}

function createServices({ log, routes, account, services, addresses, accessZone, loginAccessToken }: ThemeDeps) {
  // A zone whose gateway is absent or can't be parsed adds no host, because `flatMap` drops the
  // empty array.
  const zoneHosts = Object.values(services.zones).flatMap(
    ({ themeGateway = '' }) => URL.parse(themeGateway)?.host ?? [],
  );
  const gateway = new ZeduvAvududService({
    logger: log,
    loginAccessToken,
    requestWithProxyFallback: (url, run) => routes.requestWithProxyFallback(url, run),
    // Looked up at each request, unlike `knownHosts`, which is computed once from all zones.
    zeduvAvududBaseUrl: () => addresses().themeGateway,
    knownHosts: [...zoneHosts, ...(services.themeGatewayHosts ?? [])],
  });
  const devices = new ThemeDeviceService({
    logger: log,
    locker: account,
    zoneProvider: accessZone,
    async fetchBoundDevices() {
      const url = addresses().deviceStatus;
      if (!url) throw new DeviceStatusError('invalid', '当前接入区域没有设备状态服务');
      // The proxy fallback runs inside the authenticated call, so a repeat with a new credential
      // goes through the routing again.
      return callWithMarketAuth(account, url, (auth) =>
        routes.requestWithProxyFallback(url, (agent) => queryMobileDevices(url, auth, agent)),
      );
    },
  });
  return { gateway, devices };
}

/** The file is kept on disk meanwhile, because a retry needs its bytes again. */
async function upload(gateway: ZeduvAvududService, { request, signal }: ToolCall, prefix?: string): Promise<Fields> {
  const reqLength = Number(headerOf(request, 'x-zarn-req-length'));
  // `Content-Length` covers both parts: with 1000 bytes in all and a prefix of 200, the file has
  // 800.
  const fileSize = Number(request.headers['content-length']) - reqLength;
  // A missing header makes these numbers NaN. `!(fileSize > 0)` catches that, whereas `fileSize <=
  // 0` would let it through.
  if (!Number.isInteger(reqLength) || reqLength < 1 || !(fileSize > 0)) {
    throw new ToolError(400, BAD_REQUEST, '缺少文件，或 x-zarn-req-length、Content-Length 不合法');
  }
  if (reqLength > MAX_JSON_BYTES || fileSize > MAX_THEME_BYTES) throw new ToolError(413, BAD_REQUEST, '上传内容过大');
  const reqJson = await readPrefix(request, reqLength)
    .then((bytes) => JSON.stringify(parseJsonObject(bytes.toString())))
    .catch((error: unknown) => {
      // Drains the rest of the upload, so that the client can finish sending and receive the
      // refusal.
      request.resume();
      return refuseBody(error);
    });
  const fileName = sanitizeFileName(headerOf(request, 'x-zarn-file-name'), 'theme.zip');
  const dir = await mkdtemp(join(tmpdir(), 'zarn-theme-'));
  try {
    const copy = join(dir, 'theme');
    // The prefix is already consumed, so only the bytes of the file reach the disk.
    await pipeline(request, createWriteStream(copy));
    // Each call opens a new stream from the first byte, as a used stream can't be replayed for the
    // second attempt.
    const fileStream = () => createReadStream(copy);
    // The `await` keeps the directory in place until the upload has settled; a bare `return` would
    // run `finally` too early.
    return await gateway.upload({ path: THEME_PATHS.upload, reqJson, fileName, fileSize, fileStream }, prefix, signal);
  } finally {
    // A failed cleanup is ignored so that it can't replace the result or the error of the upload.
    await removePath(dir).catch(() => undefined);
  }
}

function headerOf(request: IncomingMessage, name: string): string | undefined {
  // The first value wins if the header is repeated; `headers` would join the values of such a
  // custom header into one string.
  return request.headersDistinct[name]?.[0];
}

function refuseBody(error: unknown): never {
  throw new ToolError(errorCode(error) === 'TOO_LARGE' ? 413 : 400, BAD_REQUEST, errorMessage(error));
}
