import { type ReactNode, useEffect } from 'react';
import { FILE_GONE } from '#shared/files/files';
import { errorCode } from '#shared/lib/errors';
import { visibleText } from '#shared/lib/visible-text';
import { FileTypeIcon } from '../artifacts/file-type-icon.tsx';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { zarn } from '../bridge/zarn.ts';
import { showToast } from '../store/index.ts';
import { passOn } from '../store/unsaved-tabs.ts';
import { openOutside } from './open-outside.ts';
import { PreviewPlaceholder } from './preview-placeholder.tsx';
import { useDerivedState } from './use-derived-state.ts';
import type { PreviewSource } from './use-preview-read.ts';

interface UnreadableFileProps {
  source: PreviewSource;
  /** Why the file can't be shown. */
  error?: string;
  isGone?: boolean;
}

/** Takes the place of a file that can't be shown, and offers what the user can still do. */
export function UnreadableFile({ source, error = '读取文件失败，请稍后重试', isGone }: UnreadableFileProps) {
  const { path = '' } = source;
  const badge = <FileTypeIcon name={path} />;
  if (isGone) return <MissingFile path={path} badge={badge} />;
  const action = { label: '用其他应用打开', run: () => void openOutside(source) };
  return (
    <PreviewPlaceholder
      badge={badge}
      title="无法预览该文件"
      hint={friendlyIpcErrorMessage(error, '')}
      action={action}
    />
  );
}

/** Says where the file is now, if that is known. */
function MissingFile({ path, badge }: { path: string; badge: ReactNode }) {
  const [place, setPlace] = useDerivedState<string | null>(path);
  useEffect(() => {
    zarn.files.findMovedFile(path).then(setPlace, () => undefined);
  }, [path, setPlace]);
  const hint = visibleText(place ? `现在的位置：${place}` : path);
  const action = { label: '打开所在文件夹', run: () => void openNearestFolder(place ?? path) };
  return <PreviewPlaceholder badge={badge} title={FILE_GONE} hint={hint} action={action} />;
}

/** Opens the folder that the missing file was in or, if that is gone too, the one above. */
export async function openNearestFolder(path: string): Promise<void> {
  const folder = path.replace(/[\\/]+[^\\/]*$/, '');
  try {
    await passOn(folder, zarn.files.openPath);
  } catch (error) {
    if (folder && errorCode(error) === 'PATH_NOT_FOUND') return openNearestFolder(folder);
    showToast('打开文件夹失败');
  }
}
