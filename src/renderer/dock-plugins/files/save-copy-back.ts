import { explainFailure } from '#shared/drive/errors';
import { CLOUD_FILES_ROOT_ID, type DriveUploadInput } from '#shared/drive/files';
import { DRIVE_SPACE_FULL } from '#shared/drive/texts';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { zarn } from '../../bridge/zarn.ts';
import { askAboutOtherVersion } from '../../files/overwrite-question.tsx';
import { showToast } from '../../store/index.ts';
import { passOn } from '../../store/unsaved-tabs.ts';
import { failureOf, warnToast } from '../../transfers/index.ts';

/** Saves a copy of a cloud file back to where it came from. */
export async function saveCopyBack(path: string): Promise<void> {
  const name = fileNameFromPath(path);
  const save = (overwrite: DriveUploadInput['overwrite']) =>
    passOn(path, (settled) =>
      zarn.cloudFiles.upload({ path: settled, name, parentId: CLOUD_FILES_ROOT_ID, overwrite }).catch(failureOf),
    );
  let result = await save('unchanged');
  if (result && !result.ok && result.changedInDrive) {
    const choice = await askAboutOtherVersion(name);
    result = choice && (await save(choice === 'overwrite' ? 'changed' : false));
  }
  if (result?.ok) showToast(`已保存回云空间：「${result.name}」`);
  else if (result) warnToast(result.spaceFull ? DRIVE_SPACE_FULL : `未能保存回云空间：${explainFailure(result.error)}`);
}
