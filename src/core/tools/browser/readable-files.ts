import { checkOnDrive, realPath } from '#core/base';
import type { FolderRules } from '#core/workspaces';
import type { SandboxSecurityConfig } from '#shared/agent/sandbox';
import type { PermissionProfile } from '#shared/chat/permission';

export interface ReadableFilesDeps {
  folders: FolderRules;
  /** The permissions with which the agent is working. */
  profile(): PermissionProfile | undefined;
  sandbox(): Promise<SandboxSecurityConfig>;
  taskFolder(conversationId: string): Promise<string | undefined>;
}

/** Whether the agent may read this file of the computer in the conversation without asking the user. */
export async function mayReadFile(deps: ReadableFilesDeps, conversationId: string, path: string): Promise<boolean> {
  const { folders } = deps;
  const resolve = (each: string) => checkOnDrive(each, () => realPath(each)).catch(() => each);
  const file = await resolve(path);
  const isIn = async (roots: string[]) =>
    (await Promise.all(roots.map(resolve))).some((root) => folders.same(file, root) || folders.isInside(file, root));

  const { enabled, filesystem } = await deps.sandbox();
  if (enabled && (await isIn(filesystem.denyRead))) return false;
  if ((deps.profile() ?? 'default') !== 'default') return true;
  const folder = await deps.taskFolder(conversationId);
  return isIn([...(folder ? [folder] : []), ...(enabled ? filesystem.allowRead : [])]);
}
