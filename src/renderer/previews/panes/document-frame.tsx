import type { ReactNode } from 'react';
import { joinWorkspaceRelativePath } from '#shared/files/preview-targets';
import { type DockPaneProps, dockTabPayloadString, useFileReloadToken } from '../../dock/index.ts';
import { PickElementButton } from '../pick/pick-buttons.tsx';
import { type PickSurface, useElementPick } from '../pick/use-element-pick.ts';
import { PreviewMessage } from '../preview-message.tsx';
import { ViewerBoundary } from '../viewers.tsx';
import { type PreviewFileState, usePreviewFile } from './use-preview-file.ts';
import viewer from '../viewer.module.css';
import styles from './document-frame.module.css';

/** Reads the tab's file, and reads it again when it changes. */
export function useTabDocument({ tabId, payload, active, ctx }: DockPaneProps) {
  const { workspaceId, conversationId, hostPath } = ctx;
  const path = dockTabPayloadString(payload, 'path');
  const reloadToken = useFileReloadToken(tabId, path && joinWorkspaceRelativePath(hostPath, path));
  const state = usePreviewFile({ path, workspaceId, conversationId, reloadToken });
  return { tabId, active, path, reloadToken, state, file: state.status === 'ready' ? state.preview : undefined };
}

interface DocumentFrameProps {
  tab: ReturnType<typeof useTabDocument>;
  surface: PickSurface;
  /** The viewer. Without one the frame shows the status. */
  children: ReactNode;
}

export function DocumentFrame({ tab, surface, children }: DocumentFrameProps) {
  const { containerRef, picking, toggle } = useElementPick({ ...tab, surface });
  return (
    <div ref={containerRef} className={viewer.viewer}>
      {children ? (
        <ViewerBoundary>{children}</ViewerBoundary>
      ) : (
        <PreviewMessage>{statusText(tab.state)}</PreviewMessage>
      )}
      {children && (
        <div className={styles.pick}>
          <PickElementButton picking={picking} onClick={toggle} />
        </div>
      )}
    </div>
  );
}

export function statusText(state: PreviewFileState): string {
  if (state.status === 'empty') return '没有打开的文件';
  if (state.status === 'loading') return '加载中…';
  return (state.status === 'unsupported' && state.error) || '无法预览该文件';
}
