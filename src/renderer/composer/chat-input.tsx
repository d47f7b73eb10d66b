import { useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { visibleText } from '#shared/lib/visible-text';
import { canSubmit, EMPTY_DRAFT, fileKey } from '../chat-model/composer-draft.ts';
import { withFileNames } from '../chat-model/file-names.ts';
import { composerDraftKey, isFollowUpDraftKey, isStartingDraftKey } from '../store/composer-drafts.ts';
import { useAppStore } from '../store/index.ts';
import { isComposerInCloud } from '../store/uploads.ts';
import { useAutoDismissError } from '../ui/use-auto-dismiss-error.ts';
import { AddMenu } from './attachments/add-menu.tsx';
import { PickedElements } from './attachments/picked-elements.tsx';
import { useAttachments } from './attachments/use-attachments.ts';
import { useTaskFiles } from './attachments/use-task-files.ts';
import { ConnectorMenu, ConnectorStack } from './connectors/connector-menu.tsx';
import { EditingSurface } from './editing-surface.tsx';
import type { ComposerEditor } from './editor/composer-editor.ts';
import { CurrentExpert } from './experts/expert-chip.tsx';
import { ExpertMenu } from './experts/expert-menu.tsx';
import { useComposerExpert } from './experts/use-composer-expert.ts';
import { MentionMenu } from './mentions/mention-menu.tsx';
import { useMentions } from './mentions/use-mentions.ts';
import { PolishButton } from './polish/polish-button.tsx';
import { QueuedSends } from './queued-sends.tsx';
import { SendButtons } from './send-buttons.tsx';
import { TurnSettings } from './turn-settings.tsx';
import { usePickedElements } from './use-picked-elements.ts';
import { usePrefill } from './use-prefill.ts';
import { useSubmit } from './use-submit.ts';
import styles from './chat-input.module.css';

/** More than fits in a line. */
const SHOWN_LENGTH = 300;

interface ChatInputProps {
  /** Omit to start a new conversation. */
  conversationId?: string;
}

/** The message input, with its attachments and the settings for the next turn. */
export function ChatInput({ conversationId }: ChatInputProps) {
  const draftKey = composerDraftKey(conversationId);
  const isSendable = useAppStore((state) => canSubmit(state.composerDrafts[draftKey] ?? EMPTY_DRAFT));
  const isInCloud = useAppStore((state) => isComposerInCloud(state, conversationId));
  const editor = useRef<ComposerEditor>(null);
  const fileError = useAutoDismissError();
  const { showError, clearError } = fileError;
  const mentions = useMentions(editor, conversationId);
  const attachments = useAttachments({ editor, draftKey, showError, clearError, closeMenus: mentions.close });
  const { submit, error } = useSubmit(editor, conversationId, fileError);
  const send = () => void attachments.send(submit, mentions.earlyChoice());
  const expert = useComposerExpert(conversationId, { showError, clearError });
  usePrefill(conversationId);
  usePickedElements(conversationId);
  useTaskFiles(editor, conversationId);

  return (
    <div className={styles.composer} data-testid="composer">
      {conversationId && <QueuedSends conversationId={conversationId} />}
      <div
        ref={attachments.dropRef}
        className={styles.box}
        data-new-task={!conversationId || undefined}
        data-drag-active={attachments.isDragActive || undefined}
        onCompositionEnd={mentions.followComposedText}
      >
        <MentionMenu mentions={mentions} />
        <PickedElements draftKey={draftKey} field="webElements" />
        <PickedElements draftKey={draftKey} field="dockElements" />
        <EditingSurface
          key={draftKey}
          editorRef={editor}
          draftKey={draftKey}
          label="任务描述"
          placeholder={
            conversationId
              ? '继续提问，或补充要求'
              : `描述你想完成的事${isInCloud ? '' : '，用 @ 引用文件，用 / 调用技能'}`
          }
          listId={mentions.listId}
          highlightedId={mentions.highlightedId}
          onKeyDown={mentions.onKeyDown}
          onUpdate={mentions.onEditorUpdate}
          onPaste={attachments.handleEditorPaste}
          onSubmit={send}
        />
        <div className={styles.bar}>
          <div className={styles.additions}>
            <AddMenu
              pickingFiles={attachments.pickingFiles}
              showSkills={!isInCloud}
              onOpen={mentions.close}
              onPickFiles={attachments.pickFiles}
              onOpenSkills={mentions.openSkills}
            >
              {!isInCloud && <ConnectorMenu />}
              {!isInCloud && <ExpertMenu expert={expert} />}
            </AddMenu>
            {!isInCloud && <CurrentExpert expert={expert} />}
            {!isInCloud && <ConnectorStack onOpen={mentions.close} />}
          </div>
          <div className={styles.sending}>
            <TurnSettings conversationId={conversationId} />
            <PolishButton key={draftKey} conversationId={conversationId} showError={showError} />
            <SendButtons conversationId={conversationId} canSend={isSendable} onSend={send} />
          </div>
        </div>
      </div>
      {!conversationId && <StartingTasks />}
      <FailedUploads draftKey={draftKey} />
      {(error || fileError.error) && (
        <p
          key={fileError.seq}
          className={styles.error}
          role="alert"
          data-closing={(!error && fileError.closing) || undefined}
        >
          {error || fileError.error}
        </p>
      )}
    </div>
  );
}

/** The tasks that wait for the agent's start. Usually they are gone before they can be seen. */
function StartingTasks() {
  const starting = useAppStore(
    // The other drafts change with each letter.
    useShallow(({ composerDrafts }) =>
      Object.fromEntries(Object.entries(composerDrafts).filter(([key]) => isStartingDraftKey(key))),
    ),
  );
  return Object.entries(starting).map(([key, draft]) => (
    <p key={key} className={styles.starting} role="status" data-testid="composer-starting">
      {isFollowUpDraftKey(key) ? '随后发送' : '正在创建任务'}：
      {visibleText(withFileNames(draft).text.slice(0, SHOWN_LENGTH))}
    </p>
  ));
}

/** Says why a chip shows a cross, for as long as the file is attached. */
function FailedUploads({ draftKey }: { draftKey: string }) {
  const text = useAppStore(({ composerDrafts }) => {
    const { chips, uploadStates } = composerDrafts[draftKey] ?? EMPTY_DRAFT;
    if (!Object.values(uploadStates).some(({ status }) => status === 'failed')) return '';
    const reasons = chips.flatMap((chip) => {
      const state = chip.kind === 'file' ? uploadStates[fileKey(chip.path)] : undefined;
      if (state?.status !== 'failed') return [];
      return `「${chip.name}」${state.error}。${state.isFinal ? '请移除该文件' : '可移除该文件，或再次添加以重试'}`;
    });
    const more = reasons.length > 1 ? `（共 ${reasons.length} 个文件未能上传）` : '';
    return (reasons[0] ?? '') + more;
  });
  if (!text) return null;
  return (
    <p className={styles.error} role="alert" data-testid="composer-upload-error">
      {text}
    </p>
  );
}
