import { CLOUD_DRIVE_SCOPE, DRIVE_AUTH_PATHS } from '#shared/drive/protocol';
import { errorMessage } from '#shared/lib/errors';
import { fieldsOf, idOf, numericOf, textOf } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { bodyFields } from '../rest/replies.ts';
import { isOk } from '../rest/request.ts';
import type { CloudDriveAuthConfig } from './config.ts';
import type { FormPoster } from './poster.ts';

const DRIVE_POLL_MIN_INTERVAL_MS = 1000;
const DRIVE_POLL_DEFAULT_INTERVAL_MS = 5000;
const DRIVE_DEVICE_CODE_DEFAULT_TTL_MS = 10 * 60_000;

export interface DriveDeviceCode {
  deviceCode: string;
  userCode: string;
  verificationUrl: string;
  intervalMs: number;
  expiresAt: number;
}

type DrivePollOutcome =
  | { kind: 'token'; accessToken: string; expiresIn: number; openId?: string }
  | { kind: 'pending'; scanned: boolean }
  | { kind: 'denied' | 'code-expired' }
  | { kind: 'error'; message: string; subError?: number; retryable?: true };

const SUB_ERRORS: Record<number, [outcome: DrivePollOutcome, hint: string]> = {
  20411: [{ kind: 'pending', scanned: false }, '尚未扫码'],
  20412: [{ kind: 'pending', scanned: true }, '已扫码，等待确认'],
  20414: [{ kind: 'denied' }, '用户取消了授权'],
  20404: [{ kind: 'code-expired' }, '设备码已失效'],
  20406: [{ kind: 'code-expired' }, '设备码已失效'],
  20407: [{ kind: 'code-expired' }, '设备码已失效'],
};

const describeDriveSubError = (subError = 0) => SUB_ERRORS[subError]?.[1];

function describeFailure(status: number, text: string): { message: string; subError?: number } {
  const body = bodyFields(text);
  const subError = numericOf(body.sub_error);
  const error = body.error ? (idOf(body.error) ?? JSON.stringify(body.error)) : undefined;
  const parts = [
    `HTTP ${status}`,
    error && `error=${error}`,
    textOf(body.error_description),
    describeDriveSubError(subError),
  ];
  return { message: `云空间授权接口失败：${parts.filter(Boolean).join(' · ')}`, subError };
}

export async function requestDriveDeviceCode(
  { host, clientId }: CloudDriveAuthConfig,
  poster: FormPoster,
): Promise<{ ok: true; code: DriveDeviceCode } | { ok: false; error: string; subError?: number }> {
  let response;
  try {
    response = await poster(`${host}${DRIVE_AUTH_PATHS.deviceCode}`, { client_id: clientId, scope: CLOUD_DRIVE_SCOPE });
  } catch (error) {
    return { ok: false, error: `申请设备码失败：${errorMessage(error)}` };
  }
  const json = parseJson(response.text);
  const body = fieldsOf(json);
  if (!isOk(response) || json === undefined || body.error) {
    const { message, subError } = describeFailure(response.status, response.text);
    return { ok: false, error: message, subError };
  }
  const deviceCode = textOf(body.device_code);
  const userCode = textOf(body.user_code);
  if (!deviceCode || !userCode) return { ok: false, error: '设备码响应缺少 device_code / user_code' };
  const interval = numericOf(body.interval);
  const intervalMs = Math.max(
    DRIVE_POLL_MIN_INTERVAL_MS,
    interval === undefined ? DRIVE_POLL_DEFAULT_INTERVAL_MS : Math.round(interval * 1000),
  );
  // The service does spell it "expire_in" here, and "expires_in" for a token.
  const expiresAt = Date.now() + ((numericOf(body.expire_in) ?? 0) * 1000 || DRIVE_DEVICE_CODE_DEFAULT_TTL_MS);
  const verificationUrl = textOf(body.verification_url) ?? `${host}${DRIVE_AUTH_PATHS.page}`;
  return { ok: true, code: { deviceCode, userCode, verificationUrl, intervalMs, expiresAt } };
}

export async function pollDriveDeviceToken(
  { host, clientId, clientSecret }: CloudDriveAuthConfig,
  deviceCode: string,
  poster: FormPoster,
): Promise<DrivePollOutcome> {
  let response;
  try {
    const form = { grant_type: 'device_code', code: deviceCode, client_id: clientId, client_secret: clientSecret };
    response = await poster(`${host}${DRIVE_AUTH_PATHS.token}`, form);
  } catch (error) {
    return { kind: 'error', message: `轮询授权结果失败：${errorMessage(error)}`, retryable: true };
  }
  const body = bodyFields(response.text);
  const accessToken = textOf(body.access_token);
  if (accessToken) {
    const seconds = numericOf(body.expires_in) ?? 0;
    return { kind: 'token', accessToken, expiresIn: seconds > 0 ? seconds : 3600, openId: textOf(body.open_id) };
  }
  const failure = describeFailure(response.status, response.text);
  const known = SUB_ERRORS[failure.subError ?? 0]?.[0];
  if (known) return known;
  const isPending = /user code not scan|authorization_pending/i.test(textOf(body.error_description) ?? '');
  return isPending ? { kind: 'pending', scanned: false } : { kind: 'error', ...failure };
}

export function buildDriveQrPayload(verificationUrl: string, userCode: string): string {
  const separator = verificationUrl.includes('?') ? '&' : '?';
  return `${verificationUrl}${separator}user_code=${encodeURIComponent(userCode)}&lang=zh-cn`;
}
