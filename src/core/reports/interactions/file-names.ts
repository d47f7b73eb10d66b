import { percentDecoded } from '#shared/lib/percent-decoded';

/** Returns what follows the last dot, or an empty string. */
export function extensionOf(name: string): string {
  return name.includes('.') ? name.slice(name.lastIndexOf('.') + 1) : '';
}

/** Returns the decoded last path segment. It is outside input: clean it before using it in a path. */
export function nameOfUrl(url: string, fallback: string): string {
  const path = URL.parse(url)?.pathname ?? url.split(/[?#]/, 1)[0]!;
  return percentDecoded(path.slice(path.lastIndexOf('/') + 1)).trim() || fallback;
}

export function isWebUrl(url: string | undefined): url is string {
  return url !== undefined && /^https?:\/\//i.test(url);
}
