import { fileUrlToFsPath, isWindowsPath } from '#shared/files/preview-paths';
import { percentDecoded } from '#shared/lib/percent-decoded';

export interface TextLink {
  href: string;
  text: string;
}

/** Returns the link if the code consists of nothing but a URL or a Markdown link. */
export function linkFromText(code: string): TextLink | undefined {
  const text = code.trim();
  if (/^https?:\/\/\S+$/i.test(text)) return { href: text, text };
  const [, label, href] = /^\[([^\]]+)\]\((https?:\/\/[^\s)]+)\)$/.exec(text) ?? [];
  return label && href ? { href, text: label } : undefined;
}

/** A "#" may also be part of the file's name, as in "C#.docx". */
const FRAGMENT = /(?<=\.[a-z][a-z\d]{0,7})#.*$|#[^.]*$/is;
/** Coding agents add the line to a file's name, as in "main.ts:12". */
const LINE_NUMBER = /(?<=\.[a-z][a-z\d]{0,7}):\d+(?::\d+)?$/i;

/** Returns the web address or the local path that a link opens in the dock, if it opens there. */
export function dockLinkTarget(href: string): string | undefined {
  if (/^https?:\/\//i.test(href)) return href;
  if (href.startsWith('#')) return undefined;
  const path = (fileUrlToFsPath(href) ?? percentDecoded(href.replace(FRAGMENT, ''))).replace(LINE_NUMBER, '');
  const hasScheme = /^[a-z][a-z\d+.-]*:/i.test(path) && !isWindowsPath(path);
  return !path || hasScheme ? undefined : path;
}

/** Distinguishes external links from file names, which the agent also writes as links. */
export function isWebAddress(href: string): boolean {
  return /^(?:https?:\/\/|mailto:)/i.test(href);
}

/** Returns undefined for an ordinary link. */
export function resolveChatLinkAction(href: string): 'superlink' | 'membership' | 'dock' | undefined {
  if (/^(?:superlink|selvane):/i.test(href)) return 'superlink';
  if (/^pelvodevu:\/\/membership\b/i.test(href)) return 'membership';
  return dockLinkTarget(href) ? 'dock' : undefined;
}

/** Returns the web address that a super link carries as a parameter, which any phone can open. */
export function superLinkQrTarget(href: string): string | undefined {
  return [...(URL.parse(href)?.searchParams.values() ?? [])].find((value) => /^https?:\/\/\S+$/i.test(value));
}
