import { CLOUD_FILES_ROOT_ID } from '#shared/drive/files';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { askAboutOtherVersion } from '../../files/overwrite-question.tsx';
import { showToast } from '../../store/index.ts';

/** Saves a copy of a cloud file back to where it came from. The user is told about a failure. */
export async function saveCopyBack(path: string): Promise<void> {
  const { saveBackToCloud } = await import('../../files/model/uploads.ts');
  const file = { name: fileNameFromPath(path), path, parentId: CLOUD_FILES_ROOT_ID };
  let stored = await saveBackToCloud({ ...file, overwrite: 'unchanged' });
  if (stored && 'error' in stored) {
    const choice = await askAboutOtherVersion(file.name, stored.error);
    stored = choice && (await saveBackToCloud({ ...file, overwrite: choice === 'overwrite' ? 'changed' : 'beside' }));
  }
  if (stored && !('error' in stored)) showToast(`已保存回云空间：「${stored.name}」`);
}
