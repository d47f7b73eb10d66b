// Each rule returns the value, normalized, or throws.
import { createHash } from 'node:crypto';
import { type Fields, isFields } from '#shared/lib/fields';
import { refuse } from '../errors.ts';

/**
 * Windows reserves these names with any extension too: `nul` and `nul.txt` match, `null.txt`
 * doesn't. It also treats the superscript digits as port numbers.
 */
const WINDOWS_DEVICE = /^(?:con|prn|aux|nul|conin\$|conout\$|clock\$|(?:com|lpt)[1-9¹²³])(?:\.|$)/i;
// oxlint-disable-next-line no-control-regex
const BAD_SEGMENT = /^$|[:<>"|?*\\\u0000-\u001F\u007F]|[. ]$/;
/**
 * Allows 1 to 63 characters, in lower case, with no hyphen at either end.
 */
const DOMAIN_LABEL = /^[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?$/;
/**
 * Compared with the last label only, so `printer.local` is refused, while `local` may be an
 * earlier label.
 */
const PRIVATE_TOP_LEVELS = ['localhost', 'local', 'internal', 'test', 'invalid'];

export interface PackagePlatform {
  os: 'win32';
  arch: 'x64' | 'arm64';
}

export function sha256(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex');
}

/**
 * Uppercase digits are refused, so a digest can be compared with the output of `sha256` by `===`.
 */
export function isSha256(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}

/**
 * Refuses NaN, fractions and numbers too large to be exact.
 */
export function isIntegerIn(value: unknown, min: number, max = Number.MAX_SAFE_INTEGER): value is number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= min && value <= max;
}

/** With `members`, any other member is refused. */
export function record(value: unknown, message: string, members?: string[]): Fields {
  if (!isFields(value) || (members && Object.keys(value).some((name) => !members.includes(name)))) refuse(message);
  return value;
}

/**
 * The length is measured before trimming, so surrounding spaces count towards the limit.
 */
export function boundedText(value: unknown, maxLength: number, message: string): string {
  if (typeof value !== 'string' || value.length > maxLength || !value.trim()) refuse(message);
  return value.trim();
}

/** A relative path that names the same file on every platform. */
export function packageV2Path(value: unknown): string {
  const message = '连接器包路径无效';
  const path = boundedText(value, 512, message);
  // `.` and `..` fail because they end in a dot. A leading, trailing or doubled slash leaves an
  // empty part, which fails too. So a path can't climb out of its folder.
  const hasBadSegment = path.split('/').some((part) => BAD_SEGMENT.test(part) || WINDOWS_DEVICE.test(part));
  // Surrounding spaces are refused, not trimmed. NFC is required because an accented letter can be
  // stored as one or two code points, which would give two names that look alike.
  if (path !== value || path !== path.normalize('NFC') || hasBadSegment) refuse(message);
  return path;
}

/**
 * An absent list means no arguments, unless one is required; then it needs at least one item. An
 * empty string is a valid argument.
 */
export function commandArgs(value: unknown, isRequired = false): string[] {
  if (value === undefined && !isRequired) return [];
  const isArgument = (item: unknown) => typeof item === 'string' && item.length <= 4096 && !/[\0\r\n]/.test(item);
  if (!Array.isArray(value) || value.length > 64 || (isRequired && value.length === 0) || !value.every(isArgument)) {
    refuse('连接器命令参数无效');
  }
  return [...(value as string[])];
}

export function packageV2Domain(value: unknown): string {
  const message = '连接器服务域名无效';
  const domain = boundedText(value, 253, message);
  const labels = domain.split('.');
  const isWellFormed = labels.length > 1 && labels.every((label) => DOMAIN_LABEL.test(label));
  // IPv4 addresses are well-formed as labels, so they need the test for digits and dots.
  if (!isWellFormed || /^[\d.]+$/.test(domain) || PRIVATE_TOP_LEVELS.includes(labels.at(-1)!)) refuse(message);
  return domain;
}

export function packageV2HttpsUrl(value: unknown): string {
  const message = '连接器服务 URL 必须为不含凭据的 HTTPS 地址';
  const text = boundedText(value, 2048, message);
  if (!URL.canParse(text)) refuse(message);
  const url = new URL(text);
  // `URL` has already put the host name in lower case, so capitals in the input pass here.
  packageV2Domain(url.hostname);
  // `URL` drops the default port, so an explicit 443 passes and any other port is refused.
  if (url.protocol !== 'https:' || url.username || url.password || url.search || url.hash || url.port) refuse(message);
  return url.href;
}

export function platforms(value: unknown): PackagePlatform[] {
  const message = '连接器平台清单无效';
  if (!Array.isArray(value) || value.length < 1 || value.length > 2) refuse(message);
  const list = value.map((item): PackagePlatform => {
    const { os, arch } = record(item, message, ['os', 'arch']);
    if (os !== 'win32' || (arch !== 'x64' && arch !== 'arm64')) refuse('连接器平台不支持');
    return { os, arch };
  });
  // With one platform, `list[1]` is undefined and nothing matches. Two is the maximum, so this
  // single comparison is enough.
  if (list[0]!.arch === list[1]?.arch) refuse('连接器平台重复');
  return list;
}

export function decodeJson(bytes: Uint8Array): unknown {
  try {
    // With `fatal`, malformed UTF-8 throws like malformed JSON does, instead of turning into
    // replacement characters.
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
  } catch {
    return refuse('连接器包的描述文件已损坏');
  }
}
