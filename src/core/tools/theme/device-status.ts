import type { Agent } from 'node:http';
import { type MarketAuth, buildMarketHeaders } from '#core/account';
import { httpRequest } from '#core/base';
import { errorCode as networkCodeOf, errorMessage } from '#shared/lib/errors';
import { idOf, isFields, itemsOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { DEVICE_STATUS_QUERY_PATH } from '#shared/themes/protocol';
import { excerptOf, newTraceId } from './gateway-client.ts';

const REQUEST_TIMEOUT_MS = 15_000;
const MAX_ID_LENGTH = 256;
const MAX_NAME_LENGTH = 128;
const MAX_TYPE_LENGTH = 64;

interface DeviceStatusDetails {
  errorCode?: string;
  httpStatus?: number;
  rawBody?: string;
  cause?: unknown;
}

export class DeviceStatusError extends Error {
  readonly kind: 'invalid' | 'business' | 'network' | 'http';
  readonly options: DeviceStatusDetails;
  /** The network error's code, which decides whether another route is tried. */
  readonly code?: string;

  constructor(kind: DeviceStatusError['kind'], message: string, options: DeviceStatusDetails = {}) {
    super(message);
    this.kind = kind;
    this.options = options;
    this.code = networkCodeOf(options.cause);
  }

  /** Tells `callWithMarketAuth` that the credential was refused. */
  get status(): number | undefined {
    return this.options.httpStatus;
  }
}

export interface ThemeDevice {
  odid: string;
  name: string;
  type: string;
  forbidden: boolean;
}

/** Lists the devices that are bound to the account, the allowed ones first. */
export async function queryMobileDevices(baseUrl: string, auth: MarketAuth, agent?: Agent): Promise<ThemeDevice[]> {
  const pcDeviceId = auth.deviceId.trim();
  if (!pcDeviceId) throw new DeviceStatusError('invalid', '缺少本机 deviceId（x-device-id），无法查询已绑定设备');
  const url = new URL(DEVICE_STATUS_QUERY_PATH, baseUrl);
  const body = JSON.stringify({ pcDeviceId });
  const { status, text } = await httpRequest(url.href, {
    method: 'POST',
    headers: {
      ...buildMarketHeaders(auth),
      'x-quov-trace-id': newTraceId(),
      'Content-Type': 'application/json',
      'Content-Length': String(Buffer.byteLength(body)),
    },
    body,
    agent,
    timeoutMs: REQUEST_TIMEOUT_MS,
    timeoutText: '请求超时',
  }).catch((cause: unknown) => {
    throw new DeviceStatusError('network', `设备状态接口请求失败（${url.host}）: ${errorMessage(cause)}`, { cause });
  });
  if (status >= 200 && status < 300) return toThemeDevices(parseQueryResponse(text));
  const message = `设备状态接口错误（HTTP ${status}）: ${excerptOf(text)}`;
  throw new DeviceStatusError('http', message, { httpStatus: status, rawBody: text });
}

function parseQueryResponse(rawBody: string): unknown[] {
  const invalid = (what: string) =>
    new DeviceStatusError('invalid', `设备状态查询响应${what}: ${excerptOf(rawBody)}`, { rawBody });
  const reply = rawBody.trim() ? parseJson(rawBody) : null;
  if (reply === undefined) throw invalid('不是合法 JSON');
  if (!isFields(reply)) throw invalid('不是 JSON 对象');
  const errorCode = idOf(reply.errorCode);
  if (!errorCode) throw invalid('缺少 errorCode');
  if (errorCode !== '0') {
    const message = `设备状态查询失败（errorCode=${errorCode}）: ${textOf(reply.errorMessage) ?? 'unknown'}`;
    throw new DeviceStatusError('business', message, { errorCode, rawBody });
  }
  const rows = reply.mobileDeviceList ?? [];
  if (!Array.isArray(rows)) throw invalid(' mobileDeviceList 不是数组');
  return rows;
}

function toThemeDevices(rows: unknown[]): ThemeDevice[] {
  const devices = new Map<string, ThemeDevice>();
  for (const row of itemsOf(rows)) {
    const odid = idOf(row.mobileDeviceId);
    // A shortened id would name no device.
    if (!odid || odid.length > MAX_ID_LENGTH || devices.has(odid)) continue;
    devices.set(odid, {
      odid,
      name: (idOf(row.mobileDeviceName) ?? '').slice(0, MAX_NAME_LENGTH),
      type: (idOf(row.mobileDeviceType) ?? '').slice(0, MAX_TYPE_LENGTH),
      forbidden: ([true, 'true', 1, '1'] as unknown[]).includes(row.isForbidden),
    });
  }
  return [...devices.values()].sort(
    (a, b) => Number(a.forbidden) - Number(b.forbidden) || a.name.localeCompare(b.name) || a.odid.localeCompare(b.odid),
  );
}
