import type { ReactNode } from 'react';
import { type DockPaneProps, dockTabPayloadString, useFileReloadToken } from '../../dock/index.ts';
import { PickElementButton } from '../pick/pick-buttons.tsx';
import { type PickSurface, useElementPick } from '../pick/use-element-pick.ts';
import { PreviewMessage, ShownFileContext } from '../preview-message.tsx';
import { UnreadableFile } from '../unreadable-file.tsx';
import { ViewerBoundary } from '../viewers.tsx';
import { usePreviewFile } from './use-preview-file.ts';
import viewer from '../viewer.module.css';
import styles from './document-frame.module.css';

/** Reads the tab's file, and reads it again when it changes. */
export function useTabDocument({ tabId, payload, active, ctx }: DockPaneProps) {
  const { workspaceId, conversationId } = ctx;
  const path = dockTabPayloadString(payload, 'path');
  const reloadToken = useFileReloadToken(tabId, path);
  const source = { path, workspaceId, conversationId, reloadToken };
  const state = usePreviewFile(source);
  return {
    tabId,
    active,
    path,
    reloadToken,
    source,
    state,
    file: state.status === 'ready' ? state.preview : undefined,
  };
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
        <ShownFileContext value={tab.source}>
          <ViewerBoundary content={tab.file}>{children}</ViewerBoundary>
        </ShownFileContext>
      ) : (
        <DocumentStatus tab={tab} />
      )}
      {children && (
        <div className={styles.pick}>
          <PickElementButton picking={picking} onClick={toggle} />
        </div>
      )}
    </div>
  );
}

export function DocumentStatus({ tab: { source, state } }: Pick<DocumentFrameProps, 'tab'>) {
  if (state.status === 'empty') return <PreviewMessage>没有打开的文件</PreviewMessage>;
  if (state.status === 'loading') return <PreviewMessage>加载中…</PreviewMessage>;
  return (
    <UnreadableFile source={source} {...(state.status === 'unsupported' ? state : { error: '暂不支持预览这种格式' })} />
  );
}
