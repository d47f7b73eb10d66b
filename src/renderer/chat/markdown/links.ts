export interface TextLink {
  href: string;
  text: string;
}

/** The link that a piece of code is, when it is nothing else. */
export function linkFromText(code: string): TextLink | undefined {
  const text = code.trim();
  if (/^https?:\/\/\S+$/i.test(text)) return { href: text, text };
  const [, label, href] = /^\[([^\]]+)\]\((https?:\/\/[^\s)]+)\)$/.exec(text) ?? [];
  return label && href ? { href, text: label } : undefined;
}

/** Whether it leads to somewhere outside; an agent also writes names of files as links. */
export function isWebAddress(href: string): boolean {
  return /^(?:https?:\/\/|mailto:)/i.test(href);
}
