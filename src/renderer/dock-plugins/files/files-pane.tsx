import { useEffect, useRef } from 'react';
import {
  type DockPaneProps,
  dockTabPayloadString,
  registerModelProvider,
  unregisterModelProvider,
  useFileReloadToken,
} from '../../dock/index.ts';
import { FilePreviewPane } from '../../previews/file-preview-pane.tsx';
import { dockSurfaceKindForPath } from '../../previews/pick/surfaces.ts';
import type { WorkbookApi } from '../../previews/sheet/spreadsheet-preview.tsx';

export function FilesPane({ tabId, payload, active, ctx }: DockPaneProps) {
  const path = dockTabPayloadString(payload, 'path');
  const reloadToken = useFileReloadToken(tabId, path);
  const workbook = useRef<WorkbookApi>(undefined);
  const isWorkbook = dockSurfaceKindForPath(path) === 'xlsx';

  useEffect(() => {
    if (!isWorkbook || !tabId) return undefined;
    registerModelProvider(tabId, {
      getModel: async () => workbook.current,
      setCell: (sheetName, a1, value) => workbook.current?.setCellValue(sheetName, a1, value) === true && 'in-preview',
    });
    return () => unregisterModelProvider(tabId);
  }, [isWorkbook, tabId]);

  return (
    <FilePreviewPane
      path={path}
      workspaceId={ctx.workspaceId}
      conversationId={ctx.conversationId}
      active={active}
      reloadToken={reloadToken}
      openPath={ctx.openPath}
      onWorkbookApi={(api) => (workbook.current = api)}
    />
  );
}
