import { imageMimeType, mediaMimeType, officeMimeType } from '#shared/files/preview-kinds';

const OTHER_TYPES = new Map([
  ['pdf', 'application/pdf'],
  ['doc', 'application/msword'],
  ['xls', 'application/vnd.ms-excel'],
  ['ppt', 'application/vnd.ms-powerpoint'],
  ['zip', 'application/zip'],
  ['json', 'application/json'],
  ['txt', 'text/plain'],
  ['md', 'text/markdown'],
  ['csv', 'text/csv'],
  ['html', 'text/html'],
  ['htm', 'text/html'],
]);

/** Returns what follows the last dot, or an empty string. */
export function extensionOf(name: string): string {
  return name.includes('.') ? name.slice(name.lastIndexOf('.') + 1) : '';
}

export function mimeTypeOfName(name: string): string | undefined {
  const extension = extensionOf(name).toLowerCase();
  const probe = `file.${extension}`;
  return OTHER_TYPES.get(extension) ?? imageMimeType(probe) ?? officeMimeType(probe) ?? mediaMimeType(probe);
}

/** Returns the decoded last path segment. It is outside input: clean it before using it in a path. */
export function nameOfUrl(url: string, fallback: string): string {
  const path = URL.parse(url)?.pathname ?? url.split(/[?#]/, 1)[0]!;
  const segment = path.slice(path.lastIndexOf('/') + 1);
  try {
    return decodeURIComponent(segment).trim() || fallback;
  } catch {
    return segment;
  }
}

export function isWebUrl(url: string | undefined): url is string {
  return url !== undefined && /^https?:\/\//i.test(url);
}
