/*
 * Runs a connector's sign-in through its bridge script and opens the page on which the user grants
 * access. The credential is checked and sent on standard input, the page's address is read from
 * standard error while the script runs, and the result comes from the exit code and the JSON on
 * standard output. The address stays in the context no longer than the run.
 */
import type { ConnectorRuntimeSpec } from '#shared/connectors/runtime-spec';
import { fieldsOf, idOf, isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';
import { refuse } from '../../errors.ts';
import { loginTimeout, runCli } from '../cli.ts';
import type { ServiceContext } from '../context.ts';

const MAX_INPUT_LENGTH = 16_384;
const AUTHORIZATION_LINE = /^DEVU_AUTH_URL (https:\/\/\S+)\r?$/;
// oxlint-disable-next-line no-control-regex
const CONTROL_CHARACTER = /[\u0000-\u001F]/;

const FAILURE_DETAILS = new Map(
  Object.entries({
    INVALID_INPUT: '请检查连接配置，GitLab 地址应为 HTTPS 网站根地址',
    KEY_INVALID: 'Key 验证失败，请使用有效的高德 Web 服务 Key',
    AUTH_CANCELLED: '授权被取消',
    AUTH_START_FAILED: '未生成授权链接，请重试；若仍失败请检查 CLI 运行环境',
    AUTH_TIMEOUT: '尚未收到网页授权回调，请在登录后确认应用授权，再重新连接',
    CALLBACK_IN_USE: '本机授权回调端口被占用，请关闭其他授权流程后重试',
    MCP_ACCESS_DENIED:
      '网页授权已完成，但极狐拒绝 MCP 访问。请开启实例/群组 MCP 权限，或重新连接并填写只读 Access Token（read_api）',
    GITLAB_TOKEN_INVALID: 'Access Token 无效或缺少 read_api 权限，请在极狐个人设置中检查后重试',
    AUTH_REQUIRED: '授权未完成或已失效，请重试',
    ACCESS_DENIED: '官方服务拒绝访问，请检查账号权限、MCP 开关或客户端准入',
    RATE_LIMITED: '官方服务限流，请稍后重试',
    SECURE_STORAGE_UNAVAILABLE: 'Windows 加密凭据存储不可用',
    CONNECTOR_BUSY: '连接器正在处理其他请求，请稍后重试',
    UNTRUSTED_AUTH_SERVER: '服务返回了未受信任的授权地址，连接已停止',
    NO_TOOLS: '未取得可用工具，请检查账号权限',
  }),
);

/** Signs in through the bridge script of a remote MCP service or of a vendor's tool. */
export async function loginRemoteMcp(
  context: ServiceContext,
  spec: ConnectorRuntimeSpec,
  name: string,
  credential: string | undefined,
): Promise<void> {
  const { id } = spec;
  const stdinText = bridgeInput(spec, credential);
  let unfinishedLine = '';
  const onStderrChunk = (chunk: string) => {
    // The first address wins, and later lines of the same run do not open the browser again.
    if (context.authorizationUrls.has(id)) return;
    const lines = (unfinishedLine + chunk).split('\n');
    // A chunk may end in the middle of a line, so the last part is kept until its newline arrives.
    unfinishedLine = lines.pop()!;
    const url = lines.map((line) => AUTHORIZATION_LINE.exec(line)?.[1]).find(Boolean);
    if (!url) return;
    context.authorizationUrls.set(id, url);
    context.emitChanged();
    context.options.urlOpener(url);
  };
  const options = { stdinText, onStderrChunk, timeoutMs: loginTimeout(spec) };
  const { code, stdout } = await runCli(context, spec, ['__devu_login'], options).finally(() => {
    context.authorizationUrls.delete(id);
    context.emitChanged();
  });
  if (code === 0) return;

  // A code from the script comes first. Without one, a run that has no exit code counts as a
  // timeout, and other failures get the generic text.
  const errorCode = idOf(fieldsOf(parseJson(stdout)).errorCode) ?? (code === null ? 'AUTH_TIMEOUT' : '');
  const generic =
    id === 'canva'
      ? '请检查网络及可画国内账号的 API 权限，重新完成浏览器授权'
      : '请检查网络、账号权限及官方 MCP 服务开关后重试';
  refuse(`${name}连接未完成：${FAILURE_DETAILS.get(errorCode) ?? generic}`);
}

function bridgeInput(spec: ConnectorRuntimeSpec, credential = ''): string {
  // A key is wrapped as the field key, while other connectors take a JSON text, with no credential
  // meaning an empty object.
  const input = spec.remoteMcp?.auth === 'key' ? { key: credential } : parseJson(credential || '{}');
  // Nested values, numbers and control characters such as a newline are refused.
  const isFlat =
    isFields(input) &&
    Object.values(input).every((value) => typeof value === 'string' && !CONTROL_CHARACTER.test(value));
  const text = isFlat && JSON.stringify(input);
  return text && text.length <= MAX_INPUT_LENGTH ? text : refuse('连接配置格式不正确');
}
