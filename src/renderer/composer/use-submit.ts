import { useLayoutEffect, useRef } from 'react';
import { useNavigate } from 'react-router-dom';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';
import { type ComposerDraft, canSubmit, EMPTY_DRAFT, filesOf, joinDrafts } from '../chat-model/composer-draft.ts';
import { composerDraftKey, followUpDraftKey } from '../store/composer-drafts.ts';
import { showToast, useAppStore } from '../store/index.ts';
import { settleUnsavedFiles } from '../store/unsaved-tabs.ts';
import { areUploadsSettled, isComposerInCloud, uploadFailureNotice } from '../store/uploads.ts';
import { folderOwnerOf } from '../store/workspace-choice.ts';
import { useAction } from '../ui/use-action.ts';
import type { EditorRef } from './editing-surface.tsx';
import { draftOf, enqueueFromComposer, sendFollowUp, startConversation } from './submission.ts';

const START_FAILURE = '任务创建失败，请稍后重试';

const contentOf = ({ text, chips }: ComposerDraft) => JSON.stringify([text, chips]);

/** A task whose first message was refused is gone, and its text is back in the composer of a new one. */
function keptTask(id: string | undefined): string | undefined {
  const { conversations, stagedConversations } = useAppStore.getState();
  return id && (id in stagedConversations || conversations.some((task) => task.id === id)) ? id : undefined;
}

interface ErrorLine {
  showError(text: string): void;
  clearError(): void;
}

/** Queues the draft in its conversation, or starts a new conversation with it. */
export function useSubmit(editor: EditorRef, conversationId: string | undefined, { showError, clearError }: ErrorLine) {
  const { error, run } = useAction();
  const navigate = useNavigate();
  /** A ref, since a message may be sent by an Enter from before the start. */
  const isStarting = useRef(false);
  /** The task to which this page is giving way. */
  const startedId = useRef<string>(undefined);
  /** What the user has sent while the task is being created. */
  const followUps = useRef<string[]>([]);

  // Up to the moment in which the task's own composer appears, so that no letter is lost.
  useLayoutEffect(
    () => () => {
      const { moveComposerDraft } = useAppStore.getState();
      const id = keptTask(startedId.current);
      if (id) moveComposerDraft(composerDraftKey(undefined), composerDraftKey(id));
    },
    [],
  );

  async function startTask(): Promise<void> {
    followUps.current = [];
    isStarting.current = true;
    const id = await startConversation(followUps.current)
      .catch((error: unknown) => {
        // The text is back on the page that the user has left.
        if (!editor.current) showToast(friendlyIpcErrorMessage(error, START_FAILURE), 3000);
        throw error;
      })
      .finally(() => (isStarting.current = false));
    // The user may have gone on, for example to write the next task.
    if (!editor.current) return;
    startedId.current = id;
    await editor.current.untilComposed();
    startedId.current = keptTask(id);
    if (editor.current && startedId.current) void navigate(`/chat/${id}`);
  }

  function followUp(): void {
    const newTask = composerDraftKey(undefined);
    if (startedId.current) return sendFollowUp(newTask, startedId.current);
    const key = followUpDraftKey();
    useAppStore.getState().moveComposerDraft(newTask, key);
    followUps.current.push(key);
  }

  /** Resolves once the message has left the composer, without waiting for a new task. */
  async function submit(): Promise<void> {
    const draft = draftOf(conversationId);
    if (!canSubmit(draft)) return;
    // The send repeats a failed upload, unless the file can't be uploaded at all.
    const settled = filesOf(draft).filter((file) => areUploadsSettled([file], draft.uploadStates));
    const notice = uploadFailureNotice(settled, draft.uploadStates);
    if (notice) return showError(notice);
    clearError();
    const { current } = editor;
    const end = current?.holdEnd({ movesCaret: true });
    const paths = filesOf(draft).map(({ path }) => path);
    // The cloud agent can't read any other document of this computer.
    const state = useAppStore.getState();
    const question = isComposerInCloud(state, conversationId)
      ? undefined
      : { ...draft, owner: folderOwnerOf(state, conversationId) };
    const isSettled = await settleUnsavedFiles(paths, question);
    const written = draftOf(conversationId);
    // What the user has typed until they were asked about their files is the next message.
    const hasGoneOn = current && end && editor.current === current && contentOf(written) !== contentOf(draft);
    if (!isSettled) return hasGoneOn ? current.insertText('\n', end) : undefined;
    const [message, next] = hasGoneOn ? current.split([end]) : [];
    const { updateComposerDraft } = useAppStore.getState();
    const key = composerDraftKey(conversationId);
    if (message) updateComposerDraft(key, (now) => ({ ...now, ...message }));
    if (conversationId) enqueueFromComposer(conversationId);
    // What is sent while the task is being created goes on in it.
    else if (isStarting.current || startedId.current) followUp();
    else void run(startTask, START_FAILURE);
    const { uploadStates } = written;
    if (next) updateComposerDraft(key, (now) => joinDrafts(now, { ...EMPTY_DRAFT, ...next, uploadStates }));
    requestAnimationFrame(() => editor.current?.view.focus());
  }

  return { submit, error };
}
