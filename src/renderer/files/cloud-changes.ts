import { useEffect, useEffectEvent, useState } from 'react';
import { zarn } from '../bridge/zarn.ts';
import { useFileReloadToken } from '../dock/index.ts';
import { holdUnsavedTab, useUnsavedTabs } from '../store/unsaved-tabs.ts';
import { cloudTabId, type PreviewTarget, previewTabId, uploadPreviewed } from './model/previews.ts';

/** Makes closing the tab ask first while the cloud lacks changes of its file. */
export function CloudChanges({ target }: { target: PreviewTarget }) {
  const { entry, localPath } = target;
  const isUnsaved = useUnsavedTabs((tabs) => previewTabId(entry.id) in tabs);
  const token = useFileReloadToken(cloudTabId(entry.id), localPath);
  const [isChanged, setChanged] = useState(false);
  // Saving alone doesn't bring the changes to the cloud, so this lasts until the core has looked at the saved file.
  if (isUnsaved && !isChanged) setChanged(true);
  // An upload renews the entry, after which the core looks again.
  useEffect(() => {
    if (isUnsaved) return;
    let isCurrent = true;
    zarn.cloudFiles.hasLocalChanges(localPath).then(
      (result) => isCurrent && setChanged(result),
      () => undefined,
    );
    return () => {
      isCurrent = false;
    };
  }, [entry, localPath, isUnsaved, token]);

  const saveToCloud = useEffectEvent(() => uploadPreviewed(target));
  useEffect(() => {
    if (isChanged) return holdUnsavedTab(cloudTabId(entry.id), { name: entry.name, saveToCloud: () => saveToCloud() });
  }, [isChanged, entry.id, entry.name]);
  return null;
}
