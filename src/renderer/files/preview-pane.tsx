import { useMemo } from 'react';
import type { DockPaneContext } from '../dock/pane.ts';
import { PaneSlot } from '../dock/view/dock-panes.tsx';
import { openLinkedPath, type PreviewTarget, previewTabId, usePreviews } from './model/previews.ts';

/** Shows a file in the same viewer or editor as the workspace dock would. */
export function PreviewPane({ target, active }: { target: PreviewTarget; active: boolean }) {
  const { entry, localPath, webUrl, pluginId } = target;
  const fullscreen = usePreviews((state) => state.dockFullscreen);
  const payload = useMemo(() => ({ path: localPath, url: webUrl }), [localPath, webUrl]);
  const { workspaceId } = entry;
  // A web page would otherwise become one of the conversation's pages, which its agent controls.
  const conversationId = pluginId === 'browser' ? undefined : entry.conversationId;
  const ctx = useMemo(
    (): DockPaneContext => ({
      conversationId,
      workspaceId,
      fullscreen,
      workspace: { loading: false, workspaceId },
      artifacts: [],
      openPreview: (absolutePath) => openLinkedPath({ kind: 'file', absolutePath }),
      openEntry: () => undefined,
      openPath: openLinkedPath,
      commentable: false,
    }),
    [conversationId, workspaceId, fullscreen],
  );
  return <PaneSlot pluginId={pluginId} tabId={previewTabId(entry.id)} payload={payload} active={active} ctx={ctx} />;
}
