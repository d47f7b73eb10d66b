import { isUnsent } from '#core/base';
import { ConnectorMcpError } from '../collaborators.ts';

const MESSAGES = {
  UNTRUSTED_ENDPOINT: '连接器的服务地址不可信，已拒绝访问',
  INVALID_CONFIGURATION: '连接器的配置无效',
  MCP_ABORTED: '连接器操作已取消',
  MCP_TIMEOUT: '连接器的服务响应超时，请稍后重试',
  MCP_CONNECT_FAILED: '与连接器服务的连接失败，请检查网络后重试',
  RESPONSE_TOO_LARGE: '连接器的服务返回的内容过大',
  INVALID_SERVER_RESPONSE: '连接器的服务返回了无法识别的内容',
  AUTH_REQUIRED: '授权无效或已过期，请重新连接',
  ACCESS_DENIED: '连接器的服务拒绝了访问',
  RATE_LIMITED: '请求过于频繁，请稍后重试',
  MCP_HTTP_ERROR: '连接器的服务请求失败，请重试',
  MCP_RPC_ERROR: '连接器的服务未能处理请求',
  UNSUPPORTED_PROTOCOL: '不支持该服务的协议版本',
  INVALID_TOOL_SCHEMA: '连接器的工具定义无效',
  TOO_MANY_TOOLS: '连接器的工具数量超过上限',
  UNKNOWN_TOOL: '连接器没有这个工具',
  INVALID_TOOL_ARGUMENTS: '参数不符合工具的定义',
  OAUTH_DISCOVERY_FAILED: '无法获取连接器的授权配置',
  OAUTH_CLIENT_REQUIRED: '该服务需要预先登记的应用，暂时无法授权',
  BROWSER_UNAVAILABLE: '无法打开授权页面，请在系统设置中选择默认浏览器后重试',
  AUTH_CANCELLED: '授权已取消',
  AUTH_TIMEOUT: '等待授权超时，请重新连接',
  CALLBACK_UNAVAILABLE: '接收授权结果的本机端口不可用，请稍后重试',
};

const UNCONFIRMED = '操作可能已经执行。会改动或发送内容的操作，请先查询确认，不要直接重试';
const UNCONFIRMED_CODES = new Set([
  'MCP_ABORTED',
  'MCP_TIMEOUT',
  'MCP_CONNECT_FAILED',
  'RESPONSE_TOO_LARGE',
  'INVALID_SERVER_RESPONSE',
]);

export type McpErrorCode = keyof typeof MESSAGES;
type Details = { status?: number; rpcCode?: number } & ErrorOptions;

/** The message names the code too, because the agent only sees the message. */
export function mcpError(code: McpErrorCode, details: Details = {}, text: string = MESSAGES[code]): ConnectorMcpError {
  const detail = [code, details.status ?? details.rpcCode].join(' ').trim();
  return new ConnectorMcpError(`${text}（${detail}）`, code, details);
}

export function fail(code: McpErrorCode, details?: Details): never {
  throw mcpError(code, details);
}

const MAX_REASON_LENGTH = 300;

/** Names the reason too, which the agent needs to correct its call. */
export function explainedError(code: McpErrorCode, reason: string | undefined, details?: Details): ConnectorMcpError {
  return mcpError(code, details, reason ? `${MESSAGES[code]}：${reason.slice(0, MAX_REASON_LENGTH)}` : undefined);
}

const refusals = new WeakSet<object>();

/** Throws an error that came up because the service had refused the call, so that nothing was done. */
export function failRefused(error: unknown): never {
  refusals.add(Object(error));
  throw error;
}

/**
 * The error of a tool call that was sent. The service may have done what it was asked for, such as sending a message,
 * and a model that reads "try again" would do it twice.
 */
export function sentCallError(error: unknown): unknown {
  if (!(error instanceof ConnectorMcpError) || isUnsent(error.cause) || refusals.has(error)) return error;
  const { status = 0 } = error;
  const code = error.code as McpErrorCode;
  if (!UNCONFIRMED_CODES.has(code) && status < 500) return error;
  const reason = MESSAGES[code].replace(/，请.*/, '');
  return mcpError(code, error, `${reason}，${UNCONFIRMED}`);
}
