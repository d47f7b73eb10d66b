import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { zarn } from '../../bridge/zarn.ts';
import { isRunActive } from '../../chat-model/run.ts';
import { type DockPaneProps, dockTabPayloadString, useFileReloadToken } from '../../dock/index.ts';
import { useAppStore } from '../../store/index.ts';
import { createEditorDocument } from './editor-document.ts';

export type EditorTab = ReturnType<typeof useEditorDocument>;

/** Reads the tab's file, and reads it again when it changes on disk while there is nothing to save. */
export function useEditorDocument({ tabId, payload, active, ctx }: DockPaneProps) {
  // Opening the file again may spell its path differently, and must not drop unsaved changes.
  const [path] = useState(() => dockTabPayloadString(payload, 'path') ?? '');
  const [{ document, setContext }] = useState(() => openDocument(path));
  const { workspaceId = '', conversationId } = ctx;
  const reloadToken = useFileReloadToken(tabId, path);
  useEffect(() => {
    setContext(workspaceId, conversationId);
    void document.refresh();
  }, [document, setContext, workspaceId, conversationId, reloadToken]);
  const { save, markDirty, getState } = document;
  const source = { path, workspaceId, conversationId, reloadToken };
  return { tabId, path, active, source, document, state: useStore(document.store), getState, save, markDirty };
}

/** The context is set apart from the path, since a change of it must not drop unsaved changes. */
function openDocument(path: string) {
  let workspaceId = '';
  let conversationId: string | undefined;
  return {
    document: createEditorDocument({
      read: () => zarn.files.readEditorFile(workspaceId, path, conversationId),
      write: (request) => zarn.files.writeEditorFile(workspaceId, path, request, conversationId),
      watchTurns() {
        const running = Object.values(useAppStore.getState().runs).filter(isRunActive);
        return () =>
          running.some((run) => useAppStore.getState().runs[run.conversationId]?.startedAt === run.startedAt);
      },
    }),
    setContext(workspace: string, conversation?: string): void {
      workspaceId = workspace;
      conversationId = conversation;
    },
  };
}
