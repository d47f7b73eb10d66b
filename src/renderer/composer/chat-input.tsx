import { useRef, useState } from 'react';
import { useNavigate } from 'react-router-dom';
import { composerDraftKey } from '../store/composer-drafts.ts';
import { useAppStore } from '../store/index.ts';
import { useAction } from '../ui/use-action.ts';
import { EditingSurface, focusComposer } from './editing-surface.tsx';
import { QueuedSends } from './queued-sends.tsx';
import { SendButtons } from './send-buttons.tsx';
import { enqueueFromComposer, restoreQueuedEntry, startConversation } from './submission.ts';
import { TurnSettings } from './turn-settings.tsx';
import styles from './chat-input.module.css';

interface ChatInputProps {
  /** Omit to start a new conversation. */
  conversationId?: string;
}

/** The message input, with the settings for the next turn. */
export function ChatInput({ conversationId }: ChatInputProps) {
  const draftKey = composerDraftKey(conversationId);
  const draft = useAppStore((state) => state.composerDrafts[draftKey] ?? '');
  const setComposerDraft = useAppStore((state) => state.setComposerDraft);
  const { busy: isStarting, error, run } = useAction();
  /** Keeps the submitted text visible until the conversation's page replaces this one. */
  const [startedText, setStartedText] = useState<string>();
  const text = startedText ?? draft;
  const composer = useRef<HTMLDivElement>(null);
  const navigate = useNavigate();

  async function submit() {
    const request = text.trim();
    if (!request) return;
    if (conversationId) enqueueFromComposer(conversationId, request);
    else await run(() => startTask(request), '任务创建失败，请稍后重试');
    refocusInput();
  }

  /** Focuses the input after the next render, unless the user has navigated away. */
  const refocusInput = () => requestAnimationFrame(() => composer.current && focusComposer());

  async function startTask(request: string) {
    setStartedText(request);
    try {
      const id = await startConversation(request);
      if (composer.current) void navigate(`/chat/${id}`);
    } catch (error) {
      setStartedText(undefined);
      throw error;
    }
  }

  return (
    <div ref={composer} className={styles.composer} data-testid="composer">
      {conversationId && (
        <QueuedSends
          conversationId={conversationId}
          onEdit={(entry) => {
            restoreQueuedEntry(entry);
            refocusInput();
          }}
        />
      )}
      <div className={styles.box} data-new-task={!conversationId || undefined} inert={isStarting}>
        <EditingSurface
          key={draftKey}
          text={text}
          label="任务描述"
          placeholder={conversationId ? '继续提问，或补充要求' : '描述你想完成的事'}
          onChange={(written) => setComposerDraft(draftKey, written)}
          onSubmit={submit}
        />
        <div className={styles.bar}>
          <TurnSettings conversationId={conversationId} />
          <SendButtons conversationId={conversationId} hasText={text.trim() !== ''} onSend={submit} />
        </div>
      </div>
      {error && (
        <p className={styles.error} role="alert">
          {error}
        </p>
      )}
    </div>
  );
}
