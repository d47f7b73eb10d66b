import { validateHeaderName, validateHeaderValue } from 'node:http';
import { isFields } from '#shared/lib/fields';
import { parseJson } from '#shared/lib/json';

/** Headers controlled by the model proxy or the HTTP connection. */
const PROTECTED_HEADERS = new Set([
  'authorization',
  'businesscredential',
  'connection',
  'content-length',
  'cookie',
  'host',
  'proxy-authorization',
  'transfer-encoding',
  'x-quov-trace-id',
]);

const CANONICAL_HEADER_CASE: Record<string, string | undefined> = {
  accept: 'Accept',
  'content-type': 'Content-Type',
  'user-agent': 'User-Agent',
};

function parseObject(text: string): object {
  const value = parseJson(text);
  if (value === undefined) {
    throw new Error('自定义 Header 不是合法 JSON，示例：{"Accept":"text/event-stream"}');
  }
  if (!isFields(value)) {
    throw new Error('自定义 Header 必须是 JSON 对象（{"key":"value"}），不能是数组/标量');
  }
  return value;
}

function checkHeader(name: string, value: string): void {
  if (PROTECTED_HEADERS.has(name.toLowerCase())) {
    throw new Error(`自定义 Header 不支持覆盖 ${name}（鉴权请用 API Key 字段）`);
  }
  try {
    validateHeaderName(name);
    validateHeaderValue(name, value);
  } catch {
    // An invalid header would make every later model call fail.
    throw new Error(`自定义 Header 含有无效字符: ${name}`);
  }
}

/** Validates the user's custom headers and returns them as compact JSON, or an empty string if there are none. */
export function normalizeCustomHeaders(raw: string): string {
  const text = raw.trim();
  if (!text) return '';
  const headers = new Map<string, string>();
  for (const [key, member] of Object.entries(parseObject(text))) {
    const name = key.trim();
    if (!name) continue;
    const value = String(member);
    checkHeader(name, value);
    headers.set(CANONICAL_HEADER_CASE[name.toLowerCase()] ?? name, value);
  }
  return headers.size > 0 ? JSON.stringify(Object.fromEntries(headers)) : '';
}
