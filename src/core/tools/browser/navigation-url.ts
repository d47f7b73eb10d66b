/** The agent may only go to the web: a local file would get around its sandbox. */
export function isNavigableUrl(url: string): boolean {
  return url === 'about:blank' || (URL.canParse(url) && ['http:', 'https:'].includes(new URL(url).protocol));
}
