import { useEffect, useState } from 'react';
import { normalizePreviewPath } from '#shared/files/preview-paths';
import { joinWorkspaceRelativePath } from '#shared/files/preview-targets';
import { zarn } from '../../bridge/zarn.ts';
import { useChatScope } from '../turn/chat-scope.ts';
import styles from './hitl-card.module.css';

/** Says so if the file that the agent wants to write exists. */
export function ReplacedFile({ path }: { path: string | undefined }) {
  const { hostPath, isCloud } = useChatScope();
  const [exists, setExists] = useState(false);
  useEffect(() => {
    let isShown = true;
    const file = path && !isCloud && joinWorkspaceRelativePath(hostPath, normalizePreviewPath(path));
    if (file) {
      // A share that the user hasn't chosen is refused without any access to it.
      const found = zarn.files.stat(file).catch(() => ({ ok: false }));
      void found.then(({ ok }) => isShown && setExists(ok));
    }
    return () => void (isShown = false);
  }, [path, hostPath, isCloud]);
  return exists && <p className={styles.note}>这个文件已经存在，允许后会被替换</p>;
}
