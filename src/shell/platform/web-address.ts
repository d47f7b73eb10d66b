const OPENABLE = ['http:', 'https:', 'mailto:'];

/** Rejects other schemes, because they could let a link written by the agent launch local programs. */
export function webAddress(url: string): string {
  const address = URL.parse(url);
  if (!address || !OPENABLE.includes(address.protocol))
    throw new Error(`不支持打开该地址: ${address?.protocol ?? url}`);
  return address.href;
}
