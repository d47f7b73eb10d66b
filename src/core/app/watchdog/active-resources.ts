const MAX_TYPES = 8;
/** Matches one-off requests such as "FSReqCallback" or "TCPConnectWrap", as opposed to open handles. */
const REQUEST = /Req|(?:Connect|Write|Shutdown|Send)Wrap$/;

export function defaultHandles(): string {
  return summarize(process.getActiveResourcesInfo().filter((type) => !REQUEST.test(type)));
}

export function defaultRequests(): string {
  return summarize(process.getActiveResourcesInfo().filter((type) => REQUEST.test(type)));
}

/** Formats the most frequent types, e.g. "[Timeout:3,TCPSocketWrap:1]". */
export function summarize(types: string[]): string {
  const counts = new Map<string, number>();
  for (const type of types) counts.set(type, (counts.get(type) ?? 0) + 1);
  const frequent = [...counts].toSorted(([, a], [, b]) => b - a).slice(0, MAX_TYPES);
  return `[${frequent.map(([type, count]) => `${type}:${count}`).join(',')}]`;
}
