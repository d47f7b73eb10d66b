/*
 * Connects a file tab of the dock to the shared file preview, passing on the path from the tab's
 * payload and a token for reloads.
 */
import { type DockPaneProps, dockTabPayloadString, useFileReloadToken } from '../../dock/index.ts';
import { FilePreviewPane } from '../../previews/file-preview-pane.tsx';
import { useWorkbookProvider } from '../../previews/panes/use-workbook-provider.ts';
import { dockSurfaceKindForPath } from '../../previews/pick/surfaces.ts';

export function FilesPane({ tabId, payload, active, ctx }: DockPaneProps) {
  const path = dockTabPayloadString(payload, 'path');
  const reloadToken = useFileReloadToken(tabId, path);
  // The hook is called for every file, as React requires, and the flag is true only for
  // spreadsheets.
  const onWorkbookApi = useWorkbookProvider(tabId, dockSurfaceKindForPath(path) === 'xlsx');

  return (
    <FilePreviewPane
      path={path}
      workspaceId={ctx.workspaceId}
      conversationId={ctx.conversationId}
      active={active}
      reloadToken={reloadToken}
      openPath={ctx.openPath}
      onWorkbookApi={onWorkbookApi}
    />
  );
}
