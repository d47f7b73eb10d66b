import { useRef, useState } from 'react';
import { useNavigate } from 'react-router-dom';
import { errorMessage } from '#shared/lib/errors';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { canSubmit, type ComposerDraft, filesOf } from '../chat-model/composer-draft.ts';
import { cloudTaskPaths } from '../store/cloud-task-files.ts';
import { composerDraftKey } from '../store/composer-drafts.ts';
import { showToast, useAppStore } from '../store/index.ts';
import { settleUnsavedFiles } from '../store/unsaved-tabs.ts';
import { areUploadsSettled, isComposerInCloud, uploadFailureNotice } from '../store/uploads.ts';
import { useAction } from '../ui/use-action.ts';
import type { EditorRef } from './editing-surface.tsx';
import { draftOf, enqueueFromComposer, startConversation } from './submission.ts';

const START_FAILURE = '任务创建失败，请稍后重试';

/** Returns the draft with its drive files downloaded and every upload settled. */
async function withUploads(draft: ComposerDraft): Promise<ComposerDraft> {
  const { resolveCloudAttachmentsWhenReady, resolveUploads } = useAppStore.getState();
  const local = await resolveCloudAttachmentsWhenReady(filesOf(draft));
  const files = local.values();
  const chips = draft.chips.map((chip) => (chip.kind === 'file' ? { ...chip, ...files.next().value } : chip));
  return { ...draft, chips, uploadStates: await resolveUploads(local, draft.uploadStates, undefined) };
}

interface ErrorLine {
  showError(text: string): void;
  clearError(): void;
}

/** Queues the draft in its conversation, or starts a new conversation with it. */
export function useSubmit(editor: EditorRef, conversationId: string | undefined, { showError, clearError }: ErrorLine) {
  const { busy, error, run } = useAction();
  // The user may have left the page and come back while the agent is starting.
  const isCreating = useAppStore(({ isCreatingConversation }) => isCreatingConversation && !conversationId);
  const [isAwaitingUploads, setAwaitingUploads] = useState(false);
  const cancelWait = useRef(() => {});
  const navigate = useNavigate();

  function refuseFailedUpload(draft: ComposerDraft): boolean {
    const notice = uploadFailureNotice(filesOf(draft), draft.uploadStates);
    if (notice) showError(notice);
    return notice !== undefined;
  }

  /** Resolves to undefined if the user cancels or leaves the page, or if a drive file is missing. */
  async function awaitUploads(draft: ComposerDraft): Promise<ComposerDraft | undefined> {
    setAwaitingUploads(true);
    const result = await Promise.race([
      withUploads(draft),
      new Promise<void>((resolve) => (cancelWait.current = resolve)),
    ]).catch((error: unknown) => showError(errorMessage(error)));
    setAwaitingUploads(false);
    return result && editor.current ? result : undefined;
  }

  /** The uploads come first, so that a failed one leaves no empty task behind. */
  async function startTask(written: ComposerDraft): Promise<string | undefined> {
    const draft = areUploadsSettled(filesOf(written), written.uploadStates) ? written : await awaitUploads(written);
    if (!draft || refuseFailedUpload(draft)) return undefined;
    // Another page may put the next task's text there, and a task that is refused gets its text back.
    const isUnchanged = () => {
      const { text, chips } = draftOf(undefined);
      return text === written.text && chips === written.chips;
    };
    const id = await startConversation(draft).catch((error: unknown) => {
      // The text is still on the page that the user has left.
      if (!editor.current && isUnchanged()) showToast(friendlyIpcErrorMessage(error, START_FAILURE), 3000);
      throw error;
    });
    const clear = () => isUnchanged() && useAppStore.getState().clearComposerAfterSend(composerDraftKey(undefined));
    if (editor.current) {
      editor.current.holdWhile(clear);
      void navigate(`/chat/${id}`);
    } else clear();
    return id;
  }

  /** Resolves with the conversation in which the user goes on writing. */
  async function submit(): Promise<string | undefined> {
    let continuedId = conversationId;
    const draft = draftOf(conversationId);
    if (isCreating || !canSubmit(draft) || refuseFailedUpload(draft)) return continuedId;
    clearError();
    const paths = filesOf(draft).map(({ path }) => path);
    const state = useAppStore.getState();
    // What the user has changed in them goes along.
    if (conversationId && isComposerInCloud(state, conversationId))
      paths.push(...cloudTaskPaths(state, conversationId));
    if (!(await settleUnsavedFiles(paths, draft.text))) return continuedId;
    if (conversationId) enqueueFromComposer(conversationId);
    else await run(async () => (continuedId = await startTask(draft)), START_FAILURE);
    requestAnimationFrame(() => editor.current?.view.focus());
    return continuedId;
  }

  return { submit, isStarting: busy || isCreating, error, isAwaitingUploads, cancelWait: () => cancelWait.current() };
}
