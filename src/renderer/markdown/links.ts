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

/** Distinguishes external links from file names, which the agent also writes as links. */
export function isWebAddress(href: string): boolean {
  return /^(?:https?:\/\/|mailto:)/i.test(href);
}
