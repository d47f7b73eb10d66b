/*
 * Draws the actions for the file of a tab: reload, save back to the cloud, open its folder or open
 * it in another application. An effect asks whether the file is gone and whether it has changes
 * that the cloud lacks, and the answers decide which buttons appear. Reloading and saving back end
 * by raising the tab's refresh count, which runs the effect again.
 */
import { CloudUpload, ExternalLink, FolderOpen, RotateCw, TriangleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import { fileUrlToFsPath } from '#shared/files/preview-paths';
import { reportResultFileAction } from '../../analytics/index.ts';
import { artifactFileName } from '../../artifacts/artifact-paths.ts';
import { artifactIdentityKey } from '../../artifacts/artifacts.ts';
import { FILE_GONE, isFileGone } from '../../artifacts/file-actions.tsx';
import { zarn } from '../../bridge/zarn.ts';
import { type DockPaneProps, dockTabPayloadString, useDockStore } from '../../dock/index.ts';
import { openOutside } from '../../previews/open-outside.ts';
import { awaitRenewal, renewDriveCopies } from '../../store/drive-copies.ts';
import { showToast, useAppStore } from '../../store/index.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { saveCopyBack } from './save-copy-back.ts';

export function FileTabBarActions({ tabId, payload, ctx }: DockPaneProps) {
  // The browser shows a file by its address, and reloads it itself.
  const ownPath = dockTabPayloadString(payload, 'path');
  // A browser tab has an address instead of a path. If neither leads to a file, nothing is drawn.
  const path = ownPath ?? fileUrlToFsPath(dockTabPayloadString(payload, 'url') ?? '');
  // Only serves to repeat the checks below after a refresh, when the path is the same but the file
  // may differ.
  const reloadToken = useDockStore((state) => state.tabRefreshSeq[tabId]);
  const bumpTabRefresh = useDockStore((state) => state.bumpTabRefresh);
  const [isMissing, setMissing] = useState(false);
  /** Whether the cloud lacks changes of its file, of which this is a copy. */
  const [isAhead, setAhead] = useState(false);

  useEffect(() => {
    // Guards against a late answer: if the path changes while a check is running, the result for
    // the former file must not be shown for the new one.
    let isCurrent = true;
    if (path) void isFileGone(path).then((isGone) => isCurrent && setMissing(isGone));
    if (path)
      zarn.cloudFiles.hasLocalChanges(path).then(
        (hasChanges) => isCurrent && setAhead(hasChanges),
        () => undefined,
      );
    return () => {
      isCurrent = false;
    };
  }, [path, reloadToken]);

  /** Somebody may have saved the drive file of which this is a copy. */
  const renew = (file: string) =>
    awaitRenewal(renewDriveCopies({ zarn, get: useAppStore.getState }, [file], ctx.conversationId), showToast);

  // Renews the copy before the folder opens, so that the user doesn't find an outdated file there.
  async function openFolder(file: string): Promise<void> {
    const identity = artifactIdentityKey({ path: file });
    reportResultFileAction('res_file_open_directory', identity, ctx.conversationId, undefined, artifactFileName(file));
    await renew(file);
    // Cuts off all that follows the last slash or backslash: "D:\work\a.docx" becomes "D:\work\".
    await openOutside({ path: file.replace(/[^\\/]*$/, '') });
  }

  // Reload tests `ownPath` and not `isMissing`, so it stays available for a missing file and can
  // find it once it is back. The actions that need the file itself disappear.
  return (
    <>
      {path && isMissing && (
        <TriangleAlert color="var(--warn)" role="img" aria-label={FILE_GONE}>
          <title>{FILE_GONE}</title>
        </TriangleAlert>
      )}
      {ownPath && (
        <IconButton
          icon={RotateCw}
          label="重新加载"
          onClick={() => void renew(ownPath).then(() => bumpTabRefresh(tabId))}
        />
      )}
      {path && !isMissing && (
        <>
          {isAhead && (
            <IconButton
              icon={CloudUpload}
              label="保存回云空间"
              onClick={() => void saveCopyBack(path).then(() => bumpTabRefresh(tabId))}
            />
          )}
          <IconButton icon={FolderOpen} label="打开所在文件夹" onClick={() => void openFolder(path)} />
          <IconButton
            icon={ExternalLink}
            label="用其他应用打开"
            onClick={() => void renew(path).then(() => openOutside({ path }))}
          />
        </>
      )}
    </>
  );
}
