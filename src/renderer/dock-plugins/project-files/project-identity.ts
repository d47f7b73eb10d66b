export function projectPaneIdentity(conversationId = '', workspaceId = ''): string {
  const identity = `${conversationId.trim()}|${workspaceId.trim()}`;
  return identity === '|' ? '' : identity;
}

/** A workspace id that only comes or goes still means the same folder. */
export function shouldResetProjectPaneView(lastIdentity: string, nextIdentity: string): boolean {
  if (!nextIdentity || nextIdentity === lastIdentity) return false;
  const [lastConversation, lastWorkspace] = lastIdentity.split('|');
  const [nextConversation, nextWorkspace] = nextIdentity.split('|');
  return lastConversation !== nextConversation || Boolean(lastWorkspace && nextWorkspace);
}

export function dirNameFromHostPath(hostPath: string | undefined): string {
  return hostPath ? (hostPath.split(/[\\/]+/).findLast(Boolean) ?? hostPath) : '项目空间';
}
