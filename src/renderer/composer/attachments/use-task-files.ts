import { useEffect, useEffectEvent } from 'react';
import { zarn } from '../../bridge/zarn.ts';
import { EMPTY_DRAFT, fileKey } from '../../chat-model/composer-draft.ts';
import { isRunActive } from '../../chat-model/run.ts';
import { composerDraftKey } from '../../store/composer-drafts.ts';
import { renewTaskFiles } from '../../store/drive-copies.ts';
import { useAppStore } from '../../store/index.ts';
import { useUnsavedTabs } from '../../store/unsaved-tabs.ts';
import { isComposerInCloud } from '../../store/uploads.ts';
import type { EditorRef } from '../editing-surface.tsx';
import { textStart } from '../editor/chips.ts';

/** Resolves after a click that has begun, which may send the message as the user has seen it. */
async function untilReleased(): Promise<void> {
  if (!document.querySelector(':active')) return;
  await new Promise((resolve) => addEventListener('pointerup', () => setTimeout(resolve), { once: true }));
}

/**
 * The agent of a cloud task has the task's files only as it has delivered or got them. Whenever the user comes to the
 * composer, this attaches those to the next message that they have changed since, also in an editor that hasn't saved them,
 * and those on which they comment. Each version is offered once, so one that was taken out doesn't come back. A local agent
 * reads the files themselves, but of a drive file it has a copy, too.
 */
export function useTaskFiles(editor: EditorRef, conversationId: string | undefined): void {
  const draftKey = composerDraftKey(conversationId);
  const isInCloud = useAppStore((state) => isComposerInCloud(state, conversationId));
  const isAtWorkHere = useAppStore(({ runs }) => !isInCloud && isRunActive(runs[conversationId ?? '']));
  const dockElements = useAppStore(({ composerDrafts }) => (composerDrafts[draftKey] ?? EMPTY_DRAFT).dockElements);

  /** `offered` holds the unchanged files that were. The core remembers the changed ones. */
  const offer = useEffectEvent(async (taskId: string, offered: Set<string>) => {
    const { current } = editor;
    const files = await zarn.files.listCloudTaskFiles(taskId).catch(() => []);
    await current?.untilComposed();
    await untilReleased();
    // The user may have gone to another task.
    if (!current || editor.current !== current) return;
    const { queuedSends, sendingEntries, addLocalFiles } = useAppStore.getState();
    const waiting = [...(queuedSends[taskId] ?? []), sendingEntries[taskId]].flatMap((entry) => entry?.files ?? []);
    const attached = new Set(waiting.map(({ path }) => fileKey(path)));
    const unsaved = Object.values(useUnsavedTabs.getState()).map((tab) => ('path' in tab && tab.path) || '');
    const used = new Set([...unsaved, ...dockElements.map(({ source = '' }) => source)].map(fileKey));
    const wanted = files.filter(({ path, isChanged }) => {
      const key = fileKey(path);
      return !attached.has(key) && (isChanged || (used.has(key) && !offered.has(key)));
    });
    if (wanted.length === 0) return;
    for (const { path } of wanted) {
      offered.add(fileKey(path));
      zarn.files.noteCloudTaskFile(taskId, path).catch(() => undefined);
    }
    // At the start, it doesn't come between what the user is typing.
    const from = textStart(current.view.state);
    const place = current.holdRange({ from, to: from });
    addLocalFiles(draftKey, wanted, (chips) =>
      current.insertChips(
        chips.map((chip) => ({ ...chip, isOffered: true })),
        place,
      ),
    );
  });

  useEffect(() => {
    const field = editor.current?.view.contentDOM;
    if (!conversationId || !field) return undefined;
    const offered = new Set<string>();
    const offerFiles = () => {
      if (isInCloud) void offer(conversationId, offered);
      void renewTaskFiles({ zarn, get: useAppStore.getState }, conversationId)?.then(({ isRenewed }) => {
        if (isRenewed && isInCloud) void offer(conversationId, offered);
      });
    };
    // The composer may have kept the focus since the last message, while somebody has saved a drive file.
    const beginMessage = () => editor.current?.view.state.doc.length === 0 && offerFiles();
    offerFiles();
    field.addEventListener('focus', offerFiles);
    field.addEventListener('beforeinput', beginMessage);
    return () => {
      field.removeEventListener('focus', offerFiles);
      field.removeEventListener('beforeinput', beginMessage);
    };
  }, [editor, conversationId, isInCloud, isAtWorkHere, dockElements]);
}
