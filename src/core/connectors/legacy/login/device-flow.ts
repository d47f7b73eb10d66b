import { delay } from '#shared/lib/async';
import { type Fields, fieldsOf, firstText } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { refuse } from '../../errors.ts';

const GITHUB_SITE = 'https://github.com';
/** The least that the GitHub CLI accepts. */
const GITHUB_SCOPES = 'repo read:org gist';
const DEVICE_GRANT = 'urn:ietf:params:oauth:grant-type:device_code';
const DEFAULT_INTERVAL_S = 5;
const SLOW_DOWN_STEP_S = 5;
const DEFAULT_EXPIRY_S = 900;

export interface DeviceFlowInputs {
  clientId: string;
  site?: string;
  poster(url: string, fields: Record<string, string>): Promise<{ status: number; text: string }>;
  openUrl(url: string): unknown;
  writeClipboard?(text: string): unknown;
  /** The clipboard isn't enough: a password that the user copies for the page replaces the code. */
  showCode?(code: string, page: string): void;
  timeoutMs?: number;
  signal?: AbortSignal;
  log?(line: string): void;
  sleep?: (ms: number) => Promise<void>;
}

const seconds = (value: unknown, otherwise: number) => (typeof value === 'number' ? value : otherwise);

/** Runs the device authorization grant (RFC 8628), and returns the access token. */
export async function runGithubDeviceFlow(inputs: DeviceFlowInputs): Promise<string> {
  const { clientId: client_id, timeoutMs = 600_000, sleep = (ms) => delay(ms, inputs.signal) } = inputs;
  const grant = await postJson(inputs, '/login/device/code', { client_id, scope: GITHUB_SCOPES });
  const [device_code, userCode, page] = [grant.device_code, grant.user_code, grant.verification_uri].map((value) =>
    firstText(value),
  );
  if (!device_code || !userCode || !page) refuse('GitHub 设备授权码响应缺少必要字段');
  inputs.log?.(`[github-oauth] 设备码已获取，授权页 ${page}，授权码 ${userCode}`);
  inputs.showCode?.(userCode, page);
  const openPage = async () => inputs.openUrl(page);
  const copyCode = async () => inputs.writeClipboard?.(userCode);
  // The sign-in goes on even if one of them fails.
  await Promise.allSettled([openPage(), copyCode()]);

  let intervalS = Math.max(1, seconds(grant.interval, DEFAULT_INTERVAL_S));
  const deadline = Date.now() + Math.min(timeoutMs, seconds(grant.expires_in, DEFAULT_EXPIRY_S) * 1000);
  while (Date.now() < deadline) {
    await sleep(intervalS * 1000);
    const reply = await postJson(inputs, '/login/oauth/access_token', {
      client_id,
      device_code,
      grant_type: DEVICE_GRANT,
    });
    const token = firstText(reply.access_token);
    if (token) {
      inputs.log?.('[github-oauth] 授权完成，access_token 已获取');
      return token;
    }
    const { error } = reply;
    if (error === 'access_denied') refuse('GitHub 授权已被用户拒绝');
    if (error === 'expired_token') refuse('GitHub 授权码已过期，请重试');
    if (error === 'slow_down') intervalS += SLOW_DOWN_STEP_S;
    else if (error !== 'authorization_pending') {
      refuse(`GitHub 授权失败: ${firstText(reply.error_description, error) ?? '未知错误'}`);
    }
  }
  return refuse('GitHub 授权超时（授权码已过期），请重试');
}

async function postJson(inputs: DeviceFlowInputs, path: string, fields: Record<string, string>): Promise<Fields> {
  const { status, text } = await inputs.poster((inputs.site ?? GITHUB_SITE) + path, fields);
  if (status < 200 || status > 299) refuse(`GitHub 授权接口返回 HTTP ${status}`);
  return fieldsOf(parseJson(text) ?? refuse('GitHub 授权接口响应非 JSON'));
}
