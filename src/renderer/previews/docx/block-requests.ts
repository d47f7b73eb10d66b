const ESCAPE = /\\(?:([\da-f]{1,6})(?:\r\n|\s)?|([^]))/gi;
/** A CSS name, which may contain escapes, and the start of its arguments if it is a function. */
const NAME = /((?:[\w-]+|\\[\da-f]{1,6}(?:\r\n|\s)?|\\[^])+)(\((?:["']?(?:data:|#))?)?/gi;

/** Disables every CSS function that could load something from the network. */
export function withoutRemoteUrls(css: string): string {
  return css.replace(NAME, (whole, written: string, opening: string | undefined) => {
    if (!opening) return whole;
    const name = written
      .replace(ESCAPE, (_, hex?: string, letter?: string) => letter ?? String.fromCharCode(Number.parseInt(hex!, 16)))
      .toLowerCase();
    const isEmbedded = name === 'url' && opening !== '(';
    return !isEmbedded && /(?:url|src|image|image-set)$/.test(name) ? `blocked${opening}` : whole;
  });
}

const CSS_ATTRIBUTES = ['style', 'fill', 'stroke'];

/**
 * The renderer copies a document's values into CSS unchecked, so a crafted font name or colour could load a web image.
 * Call this before the nodes enter the page.
 */
export function blockRequests(root: Element): void {
  for (const style of root.querySelectorAll('style')) style.textContent = withoutRemoteUrls(style.textContent);
  for (const name of CSS_ATTRIBUTES) {
    for (const element of root.querySelectorAll(`[${name}*="("]`)) {
      element.setAttribute(name, withoutRemoteUrls(element.getAttribute(name)!));
    }
  }
}
