/** Returns a base URL. A bare host gets HTTPS; only an address with a scheme keeps its path. */
export function normalizeDriveHostname(value: string | undefined): string | null {
  const text = value?.trim() ?? '';
  const hasScheme = /^https?:\/\//i.test(text);
  const url = URL.parse(hasScheme ? text : `https://${text}`);
  if (!url?.host) return null;
  return `${url.protocol}//${url.host}${hasScheme ? trimBaseUrl(url.pathname) : ''}`;
}

export function trimBaseUrl(base: string): string {
  return base.trim().replace(/\/+$/, '');
}
