/*
 * Connects Feishu in up to two browser steps: creating an app if there is none, then signing in
 * the user. Identity checks through `whoami` decide which steps are needed and settle runs whose
 * exit code leaves the outcome open. The probe reports problems in the log and in its state,
 * whereas the login throws through failLark, which attaches the failure code to the error.
 */
import type { ConnectorState } from '#shared/connectors/connectors';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { fieldsOf, firstText, textOf } from '#shared/lib/fields';
import { ConnectorLifecycleError } from '../../errors.ts';
import { loginTimeout, runExe } from '../cli.ts';
import type { ServiceContext } from '../context.ts';
import { UrlWatcher } from '../login/url-watcher.ts';
import { matchFirstHttpUrl } from '../output.ts';
import {
  type LarkFailure,
  extractLarkDeviceAuthUrl,
  feishuCliFailure,
  feishuNeedsSetup,
  feishuWhoami,
} from './lark-output.ts';

/**
 * The Record type makes the compiler ask for a text whenever a code is added to LarkFailure.
 */
const FAILURE_MESSAGES: Record<LarkFailure, string> = {
  AUTH_POLICY_DENIED: '企业的安全策略拒绝了这次授权，请联系飞书管理员',
  CREDENTIAL_STORE_FAILED: '无法读写本机的飞书凭据，请检查系统凭据存储后重试',
  AUTH_EXPIRED: '飞书授权已过期，请重新连接',
  AUTH_CANCELLED: '飞书授权已被取消，请重新连接',
  APP_CONFIGURATION_REQUIRED: '飞书应用尚未配置完成，请重新连接并在浏览器中完成创建',
  AUTH_INCOMPLETE: '飞书授权未完成，请重新连接',
};

/**
 * Logs and throws. The return type `never` tells the compiler that nothing after a call runs.
 * `isAppSaved` changes the message only in the phase "app-config".
 */
export function failLark(
  { log }: ServiceContext,
  phase: 'status' | 'app-config' | 'user-login',
  code: LarkFailure,
  isAppSaved = false,
): never {
  log.warn(`[connector] feishu phase=${phase} result=failed code=${code} appConfigSaved=${isAppSaved}`);
  const prefix = phase === 'app-config' && isAppSaved ? '飞书应用配置已保存，但后续校验失败。' : '';
  throw new ConnectorLifecycleError(`${prefix}${FAILURE_MESSAGES[code]}（${code}）`, code);
}

/** A missing app is no failure: the login creates one. */
async function whoami(context: ServiceContext, spec: ConnectorRuntimeSpec) {
  const result = await runExe(context, spec, ['whoami', '--as', 'user']);
  const identity = feishuWhoami(result);
  // A run that names no failure but shows no identity either, such as one that was killed
  // silently, counts as AUTH_INCOMPLETE.
  const failure = feishuCliFailure(result) ?? (identity ? undefined : ('AUTH_INCOMPLETE' as const));
  const hasApp = !!textOf(identity?.appId);
  // The failure is cleared if only the app is missing. Otherwise loginLark would stop before it
  // could create one.
  return {
    identity,
    hasApp,
    failure: feishuNeedsSetup(result) ? undefined : failure,
    hasAnswered: result.code !== null,
  };
}

export async function probeLark(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<ConnectorState> {
  const { identity, failure, hasAnswered } = await whoami(context, spec);
  if (failure) context.log.warn(`[connector] feishu phase=status result=failed code=${failure}`);
  // An identity other than "user", or one that isn't available, leaves the connector unbound even
  // if an app exists.
  const bound = identity?.identity === 'user' && identity.available === true;
  const userName = bound ? firstText(fieldsOf(identity.onBehalfOf).userName) : undefined;
  return {
    id: spec.id,
    installed: true,
    bound,
    ...(userName && { userName }),
    ...(!hasAnswered && { isUnknown: true }),
  };
}

export async function loginLark(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<void> {
  if ((await probeLark(context, spec)).bound) return;
  // Asks again because the probe's state tells neither whether an app exists nor why the user
  // isn't signed in. Any failure other than a missing app stops the login before a browser opens.
  const { hasApp, failure } = await whoami(context, spec);
  if (failure) failLark(context, 'status', failure);
  if (!hasApp) await createApp(context, spec);
  await signInUser(context, spec);
}

async function createApp(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<void> {
  context.log.info(`[connector] 飞书未配置应用，拉起应用创建（浏览器）：${context.exePath(spec)} config init --new`);
  // This command is watched on stderr for its address, and the sign-in below on stdout.
  const result = await runExe(context, spec, ['config', 'init', '--new', '--brand', 'feishu'], {
    timeoutMs: loginTimeout(spec),
    onStderrChunk: new UrlWatcher(context).watch(),
  });
  if (result.code !== 0) {
    // The tool may fail after it has saved the app. Asking now lets the message say that the
    // configuration was kept.
    const { hasApp } = await whoami(context, spec);
    failLark(context, 'app-config', feishuCliFailure(result) ?? 'APP_CONFIGURATION_REQUIRED', hasApp);
  }
  context.log.info('[connector] feishu phase=app-config result=saved');
}

async function signInUser(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<void> {
  const { log } = context;
  log.info(`[connector] 拉起飞书登录授权（浏览器）：${context.exePath(spec)} auth login --recommend`);
  // The address in the device event is preferred, and the first HTTP address in the text is used
  // if there is no such event.
  const result = await runExe(context, spec, ['auth', 'login', '--recommend', '--json'], {
    timeoutMs: loginTimeout(spec),
    onStdoutChunk: new UrlWatcher(context).watch((text) => extractLarkDeviceAuthUrl(text) ?? matchFirstHttpUrl(text)),
  });
  // Checked before the exit code, because the output can report a failure with code 0, as
  // {"event":"authorization_failed","error":"expired_token"} does.
  const failure = feishuCliFailure(result);
  if (failure) failLark(context, 'user-login', failure);
  if (result.code !== 0) {
    // Without a known reason the exit code alone doesn't settle it, so a fresh probe decides. A
    // user who turns out to be bound makes the login succeed.
    if (!(await probeLark(context, spec)).bound) failLark(context, 'user-login', 'AUTH_INCOMPLETE');
    log.warn(`[connector] 飞书 auth login 退出码 ${result.code}，但已检测到绑定，按成功处理`);
  }
  log.info('[connector] feishu phase=user-login result=completed; checking user identity');
}
