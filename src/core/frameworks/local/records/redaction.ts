import { isFields } from '#shared/lib/fields';

export const MARK = '***';

/** Names of secrets. They may have a prefix joined by "_" or "-". */
const SECRET_NAME =
  '(?:api[ _-]?key|access[ _-]?token|token|password|passwd|authorization|cookie|secret(?:[_-]access)?(?:[_-]key)?)';
const QUOTED = `"[^"]*"|'[^']*'`;
/** A name and its value are on one line, since a shell runs the next one. */
const BLANK = '[^\\S\\r\\n]';

const BEARER = new RegExp(`(\\bBearer${BLANK}+)([\\w.~+/=-]+)`, 'gi');
/** Not "TOKEN= value", where a shell runs the value. */
const ASSIGNMENT = `((?<![A-Za-z0-9])${SECRET_NAME}["']?(?:=|${BLANK}+=${BLANK}*|${BLANK}*:${BLANK}*))(?:${QUOTED}|[^\\s,;}&|<>\`(]+)`;
const OPTION = `(--(?:[a-z0-9]+[_-])*${SECRET_NAME}(?:=|${BLANK}+))(?:${QUOTED}|[^\\s;&|<>\`(]+)`;
const NAMED_SECRET = new RegExp(`${ASSIGNMENT}|${OPTION}`, 'gi');
/** Covers "$TOKEN", "${MY_TOKEN}", "$env:TOKEN", "%TOKEN%" and "!TOKEN!". */
const EXPANDED_SECRET = new RegExp(`[$%!][\\w{:]*${SECRET_NAME}`, 'i');
const PLAIN_WORD = /^(["']?)[^\s;&|<>`$(){}[\]\\"']*\1$/;
/** Names in camel case, such as "secretKey", have no separators. */
const SECRET_KEY = new RegExp(`${SECRET_NAME.replaceAll('[_-]', '[_-]?')}$`, 'i');

/** What a shell acts on inside quotes. To the Windows command line, "'" is no quote. */
const ACTIVE_IN_QUOTES: Record<string, RegExp> = { '"': /[`\r\n]|\$\(/, "'": /[`&|<>\r\n]|\$\(/ };
const ACTIVE = /[\s;&|<>`(]/;

/** Masks credentials in text from the agent, but nothing that a shell could run: a task's rows tell what it did. */
export function redactSensitiveToolText(text: string): string {
  return maskSecrets(text, EXPANDED_SECRET.test(text));
}

function maskSecrets(text: string, isExpanded: boolean): string {
  const masked = text.replace(BEARER, `Bearer ${MARK}`);
  const isOutsideQuotes = quoteTracker(masked);
  return masked.replace(NAMED_SECRET, (whole: string, assigned?: string, option?: string, offset = 0) => {
    const name = assigned ?? option ?? '';
    const value = whole.slice(name.length);
    const isQuoted = /^["']/.test(value);
    // The first quote of the value may be the end of an earlier one. Then the text up to the next quote isn't quoted.
    const active = (isOutsideQuotes(offset + name.length) && ACTIVE_IN_QUOTES[value[0]!]) || ACTIVE;
    // A variable's value may run later, as in "TOKEN='rm -rf x'; $TOKEN".
    const runsLater = isExpanded && !PLAIN_WORD.test(value);
    if (isQuoted && (runsLater || active.test(value))) return name + maskSecrets(value, isExpanded);
    // PowerShell runs an unquoted word that is assigned to a variable.
    const isRun = assigned && !isQuoted && /\$[\w:.]*$/.test(masked.slice(Math.max(0, offset - 100), offset));
    return isRun || runsLater ? whole : name + MARK;
  });
}

/**
 * Returns a function that tells whether a position is outside quotes in every shell. Positions must ascend. After
 * anything that shells read differently, the result is false.
 */
function quoteTracker(text: string): (position: number) => boolean {
  let at = 0;
  let isQuoted = false;
  let isClear = true;
  return (position) => {
    for (; isClear && at < position; at += 1) {
      if (text[at] === '"') isQuoted = !isQuoted;
      else if (isQuoted ? /[`'\r\n]/.test(text[at]!) : text[at] === "'") isClear = false;
      else if (/^(?:[\\^`]"|\$[({])/.test(text.slice(at, at + 2))) isClear = false;
    }
    return isClear && !isQuoted;
  };
}

export function redactSensitiveToolArgs(value: unknown): unknown {
  if (typeof value === 'string') return redactSensitiveToolText(value);
  if (Array.isArray(value)) return value.map(redactSensitiveToolArgs);
  if (!isFields(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, SECRET_KEY.test(key) ? MARK : redactSensitiveToolArgs(member)]),
  );
}

/** One word, which is neither a path nor a command with arguments. */
const LONG_SECRET = /^(["']?)[a-z0-9]{16,}\1$/i;

/**
 * Masks the secrets of a card that is approved on another device. Programs also run or read values that are named like
 * secrets, so everything but a long word stays visible.
 */
export function maskLongSecrets(value: unknown): unknown {
  if (typeof value === 'string') return maskLongSecretsInText(value);
  if (Array.isArray(value)) return value.map(maskLongSecrets);
  if (!isFields(value)) return value;
  const isSecret = (key: string, member: unknown) =>
    SECRET_KEY.test(key) && typeof member === 'string' && LONG_SECRET.test(member);
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, isSecret(key, member) ? MARK : maskLongSecrets(member)]),
  );
}

function maskLongSecretsInText(text: string): string {
  const mask = (name: string, secret: string) => name + (LONG_SECRET.test(secret) ? MARK : secret);
  return text
    .replace(BEARER, (_whole, name: string, secret: string) => mask(name, secret))
    .replace(NAMED_SECRET, (whole: string, assigned?: string, option?: string) => {
      const name = assigned ?? option ?? '';
      return mask(name, whole.slice(name.length));
    });
}
