/*
 * Binds a WeCom bot through the vendor's command-line tool and reads back whether one is bound.
 * The login probes first and leaves an existing binding alone; the probe reads plain text, not
 * JSON.
 */
import type { ConnectorState } from '#shared/connectors/connectors';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { refuse } from '../../errors.ts';
import { loginTimeout, runExe } from '../cli.ts';
import type { ServiceContext } from '../context.ts';
import { errorTail } from '../output.ts';

/** The tool opens its QR code in the browser itself. */
export async function loginWecom(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<void> {
  // A probe without an answer also says `bound: false`, so the scan starts in that case too.
  if ((await probeWecom(context, spec)).bound) return;
  context.log.info(`[connector] 拉起企业微信扫码绑定（浏览器）：${context.exePath(spec)} auth init --noninteractive`);
  const options = { timeoutMs: loginTimeout(spec), killTreeOnTimeout: false };
  const result = await runExe(context, spec, ['auth', 'init', '--noninteractive'], options);
  // Includes a null code, so a scan that ran out of time is refused as well.
  if (result.code !== 0) refuse(`企业微信扫码绑定未完成（扫码超时或被取消）${errorTail(result)}`);
}

export async function probeWecom(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<ConnectorState> {
  const { code, stdout } = await runExe(context, spec, ['auth', 'show', '--status']);
  if (code === null) return { id: spec.id, installed: true, bound: false, isUnknown: true };
  // The whole trimmed output has to match, so "unauthorized" doesn't pass.
  const state = { id: spec.id, installed: true, bound: code === 0 && stdout.trim() === 'authorized' };
  if (!state.bound) return state;
  // A second run, made only when bound, supplies the name: "Bot ID: abc" becomes "Bot abc". If it
  // fails to match, the connector stays bound without a name.
  const botId = /Bot ID:\s*(\S+)/.exec((await runExe(context, spec, ['auth', 'show'])).stdout)?.[1];
  return botId ? { ...state, userName: `Bot ${botId}` } : state;
}
