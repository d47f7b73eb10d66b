/*
 * Signs in through the DingTalk command-line tool and asks whether it is signed in, by running it
 * and reading the JSON that it prints. Both functions keep a run without an exit code apart from
 * one that answered. The login throws on failure, while the probe puts the outcome into the state
 * that it returns.
 */
import type { ConnectorState } from '#shared/connectors/connectors';
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { fieldsOf, firstText } from '#shared/lib/fields';
import { refuse } from '../../errors.ts';
import { loginTimeout, runExe } from '../cli.ts';
import type { ServiceContext } from '../context.ts';
import { lastJsonFields, parseLastJson } from '../output.ts';

/** The tool opens the browser itself. */
export async function loginDws(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<void> {
  context.log.info(`[connector] 拉起钉钉登录授权（浏览器）：${context.exePath(spec)} auth login`);
  const options = { timeoutMs: loginTimeout(spec), killTreeOnTimeout: false };
  const { code, stdout } = await runExe(context, spec, ['auth', 'login', '-f', 'json', '--yes'], options);
  // A refusal comes with a hint and may have any exit code.
  const reply = code === null ? undefined : parseLastJson(stdout);
  // An answer that can't be parsed ends here too, so the fields below always come from a real
  // reply.
  if (!reply) refuse('登录流程未返回结果（授权超时或被取消）');
  const { success, authenticated, hint, reason } = fieldsOf(reply);
  if (success === true || authenticated === true) return;
  const detail = firstText(hint, reason);
  refuse(detail ? `钉钉登录失败：${detail}` : '钉钉登录失败');
}

export async function probeDws(context: ServiceContext, spec: ConnectorRuntimeSpec): Promise<ConnectorState> {
  const result = await runExe(context, spec, ['auth', 'status', '-f', 'json']);
  if (result.code === null) return { id: spec.id, installed: true, bound: false, isUnknown: true };
  const reply = lastJsonFields(result);
  // Both signs are needed: exit code 0 with `authenticated` missing, or set to the string "true",
  // still counts as not bound.
  const state = { id: spec.id, installed: true, bound: result.code === 0 && reply.authenticated === true };
  if (!state.bound) return state;
  const [userName, corpName] = [firstText(reply.user_name), firstText(reply.corp_name)];
  // Spreading undefined adds nothing, so a missing name leaves no key in the state.
  return { ...state, ...(userName && { userName }), ...(corpName && { corpName }) };
}
