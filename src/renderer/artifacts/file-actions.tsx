import { TriangleAlert } from 'lucide-react';
import { isHttpUrl } from '#shared/files/preview-targets';
import { zarn } from '../bridge/zarn.ts';
import { showToast } from '../store/index.ts';
import { settleUnsavedFiles } from '../store/unsaved-tabs.ts';
import { resolveFileRevealPath } from './artifact-paths.ts';
import type { DockArtifact } from './artifacts.ts';

export const FILE_GONE = '文件已被重命名或删除';

export const showFileGone = () =>
  showToast(FILE_GONE, 2400, { icon: <TriangleAlert color="var(--warn)" aria-hidden />, tone: 'card' });

/** A file that can't be checked, as on a drive that doesn't answer, doesn't count as gone. Opening it tells why. */
export function isFileGone(path: string): Promise<boolean> {
  return zarn.files.stat(path).then(
    ({ ok }) => !ok,
    () => false,
  );
}

/** Returns the local path of the file or, if it has moved, of its snapshot. */
export async function findLocalFile(
  { path, snapshotPath = '' }: DockArtifact,
  hostPath: string | undefined,
): Promise<string | undefined> {
  for (const candidate of [path, snapshotPath]) {
    const localPath = resolveFileRevealPath(candidate, hostPath);
    if (localPath && !(await isFileGone(localPath))) return localPath;
  }
  return undefined;
}

export async function shareFile(artifact: DockArtifact, name: string, hostPath: string | undefined): Promise<void> {
  const path = await findLocalFile(artifact, hostPath);
  if (!path && isHttpUrl(artifact.path)) return showToast('文件还在云端，打开后才能分享');
  if (!path) return showFileGone();
  const settled = await settleUnsavedFiles([path]);
  if (!settled) return;
  const shared = await zarn.files.share(name, settled).catch(() => undefined);
  if (!shared?.ok) showToast(shared?.error ?? '未能分享，请重试');
}
