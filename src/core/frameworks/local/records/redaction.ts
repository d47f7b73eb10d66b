import { isFields } from '#shared/lib/fields';

const MARK = '***';

/** Names of secrets. They may have a prefix joined by "_" or "-". */
const SECRET_NAME =
  '(?:api[ _-]?key|access[ _-]?token|token|password|passwd|authorization|cookie|secret(?:[_-]access)?(?:[_-]key)?)';
const QUOTED = `"[^"]*"|'[^']*'`;

const BEARER = /\bBearer\s+[\w.~+/=-]+/gi;
const ASSIGNMENT = new RegExp(`((?<![A-Za-z0-9])${SECRET_NAME}["']?\\s*[=:]\\s*)(?:${QUOTED}|[^\\s,;}&]+)`, 'gi');
const OPTION = new RegExp(`(--(?:[a-z0-9]+[_-])*${SECRET_NAME}(?:=|\\s+))(?:${QUOTED}|\\S+)`, 'gi');
/** Names in camel case, such as "secretKey", have no separators. */
const SECRET_KEY = new RegExp(`${SECRET_NAME.replaceAll('[_-]', '[_-]?')}$`, 'i');

/** Masks credentials in text from the agent. */
export function redactSensitiveToolText(text: string): string {
  return text.replace(BEARER, `Bearer ${MARK}`).replace(ASSIGNMENT, `$1${MARK}`).replace(OPTION, `$1${MARK}`);
}

export function redactSensitiveToolArgs(value: unknown): unknown {
  if (typeof value === 'string') return redactSensitiveToolText(value);
  if (Array.isArray(value)) return value.map(redactSensitiveToolArgs);
  if (!isFields(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, SECRET_KEY.test(key) ? MARK : redactSensitiveToolArgs(member)]),
  );
}
