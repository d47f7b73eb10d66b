import { isHttpUrl } from '#shared/files/preview-targets';
import { zarn } from '../bridge/zarn.ts';
import { hasChangesOf, useUnsavedTabs } from './unsaved-tabs.ts';

/**
 * Brings those of the files up to date that are copies of drive files, except what the user is changing. `localTaskId` is the
 * task whose agent may be working on them. Resolves to whether there were newer versions.
 */
export async function renewDriveCopies(files: readonly string[], localTaskId?: string): Promise<boolean> {
  const tabs = Object.values(useUnsavedTabs.getState());
  const paths = files.filter((path) => !isHttpUrl(path) && !tabs.some((tab) => hasChangesOf(tab, path)));
  return paths.length > 0 && zarn.cloudFiles.renewAttached(paths, localTaskId).catch(() => false);
}
