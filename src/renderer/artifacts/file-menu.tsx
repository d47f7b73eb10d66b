/*
 * Offers the actions for one file at the point of a right-click: share, copy the path or link, and
 * upload. Each action first reports itself under the artifact's identity key, then hands over to a
 * helper. Sharing and uploading run on unawaited after the menu's handler returns and show their
 * own toasts, while copying keeps the menu open long enough to confirm.
 */
import { Check, CloudUpload, Copy, Share2 } from 'lucide-react';
import type { MouseEvent } from 'react';
import { fileNameFromPath } from '#shared/files/preview-paths';
import { isHttpUrl } from '#shared/files/preview-targets';
import { reportResultFileAction } from '../analytics/index.ts';
import { copyTextToClipboard } from '../ui/clipboard.ts';
import { MenuItem, type Point, PointMenu } from '../ui/menu.tsx';
import { useCopyAndClose } from '../ui/use-copy-and-close.ts';
import { artifactIdentityKey, type DockArtifact } from './artifacts.ts';
import { shareFile } from './file-actions.tsx';
import { uploadArtifactToCloud } from './upload-artifact.ts';

/** Claims a right-click, so that the window's copy menu stays closed. */
export function menuPoint(event: MouseEvent): Point {
  event.preventDefault();
  event.stopPropagation();
  return { x: event.clientX, y: event.clientY };
}

interface FileMenuProps {
  at: Point;
  artifact: DockArtifact;
  label: string;
  hostPath?: string;
  conversationId?: string;
  onClose(): void;
}

/** The context menu of a file card or an artifact row. */
export function FileMenu({ at, artifact, label, hostPath, conversationId, onClose }: FileMenuProps) {
  const { isCopied, confirm } = useCopyAndClose(onClose);
  // A path that is a URL has no local file to share or upload, so only the copy item remains,
  // labelled as a link.
  const isLocal = !isHttpUrl(artifact.path);
  const report = (action: 'res_file_share' | 'res_file_copy_path' | 'res_file_upload_cloud') =>
    reportResultFileAction(action, artifactIdentityKey(artifact), conversationId, undefined, label);

  function share(): void {
    report('res_file_share');
    // The whole artifact is passed so that its snapshot can stand in for a file that has moved.
    // The label serves as the name only if the path yields none.
    void shareFile(artifact, fileNameFromPath(artifact.path) || label, hostPath);
  }

  function upload(): void {
    report('res_file_upload_cloud');
    void uploadArtifactToCloud({ rawPath: artifact.path, name: label, hostPath, conversationId });
  }

  async function copyPath(): Promise<void> {
    report('res_file_copy_path');
    // The item keeps the menu open so that the check mark can be seen. A falsy result has nothing
    // to show, so the menu is closed here.
    if (!(await confirm(copyTextToClipboard(artifact.path)))) onClose();
  }

  return (
    <PointMenu at={at} onClose={onClose}>
      {isLocal && (
        <MenuItem icon={<Share2 />} onSelect={share}>
          分享
        </MenuItem>
      )}
      <MenuItem icon={isCopied ? <Check /> : <Copy />} keepsOpen onSelect={() => void copyPath()}>
        {isCopied ? '已复制' : isLocal ? '复制路径' : '复制链接'}
      </MenuItem>
      {isLocal && (
        <MenuItem icon={<CloudUpload />} onSelect={upload}>
          上传到云空间
        </MenuItem>
      )}
    </PointMenu>
  );
}
