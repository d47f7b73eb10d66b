import { normalizePreviewPath } from '#shared/files/preview-paths';
import { errorCode, errorMessage } from '#shared/lib/errors';
import { zarn } from '../bridge/zarn.ts';
import { showToast } from '../store/index.ts';
import { passOn } from '../store/unsaved-tabs.ts';
import type { PreviewSource } from './use-preview-read.ts';

/** Opens the previewed file in the system's application for it. */
export async function openOutside({ path = '', workspaceId, conversationId }: PreviewSource): Promise<void> {
  const file = normalizePreviewPath(path);
  try {
    const isAbsolute = /^(?:[a-z]:)?[\\/]/i.test(file);
    await passOn(isAbsolute ? file : `${await folderOf(workspaceId, conversationId)}/${file}`, zarn.files.openPath);
  } catch (error) {
    // The system's reason, such as a missing program, tells the user what to do.
    showToast(errorCode(error) === 'OPEN_FAILED' ? errorMessage(error) : '无法打开该文件');
  }
}

/** Opens a file that the window may not read in its own application. Returns whether it is one. */
export async function openIfOutside(source: PreviewSource): Promise<boolean> {
  const { path = '', workspaceId = '', conversationId } = source;
  const isOutside = await zarn.files.isOutside(workspaceId, path, conversationId).catch(() => false);
  if (isOutside) await openOutside(source);
  return isOutside;
}

/** The local folder of the workspace or, failing that, of the conversation. */
export async function folderOf(workspaceId: string | undefined, conversationId = ''): Promise<string> {
  const folder =
    (await zarn.workspaces.list()).find(({ id }) => id === workspaceId) ??
    (await zarn.workspaces.resolveConversationDirectory(conversationId));
  if ('hostPath' in folder && folder.hostPath) return folder.hostPath;
  throw new Error('The file has no local folder');
}
