const OPENABLE = ['http:', 'https:', 'mailto:'];

/** Other schemes can start programs of this computer: an agent's text must not reach them by a click. */
export function webAddress(url: string): string {
  const address = new URL(url);
  if (!OPENABLE.includes(address.protocol)) throw new Error(`不支持打开该地址: ${address.protocol}`);
  return address.href;
}
