import { useRef } from 'react';
import { useNavigate } from 'react-router-dom';
import { composerDraftKey } from '../store/composer-drafts.ts';
import { useAppStore } from '../store/index.ts';
import { useAction } from '../ui/use-action.ts';
import { EditingSurface, type EditingSurfaceHandle } from './editing-surface.tsx';
import { QueuedSends } from './queued-sends.tsx';
import { SendButtons } from './send-buttons.tsx';
import { enqueueFromComposer, restoreQueuedEntry, startConversation } from './submission.ts';
import { TurnSettings } from './turn-settings.tsx';
import styles from './composer.module.css';

interface ComposerProps {
  /** Without one the text starts a new conversation. */
  conversationId?: string;
}

/** Where a turn begins: its text, and how the agent is to work on it. */
export function Composer({ conversationId }: ComposerProps) {
  const draftKey = composerDraftKey(conversationId);
  const draft = useAppStore((state) => state.composerDrafts[draftKey] ?? '');
  const setComposerDraft = useAppStore((state) => state.setComposerDraft);
  const { busy: isStarting, error, run } = useAction();
  const surface = useRef<EditingSurfaceHandle>(null);
  const navigate = useNavigate();

  async function submit() {
    const text = draft.trim();
    if (!text) return;
    if (conversationId) enqueueFromComposer(conversationId, text);
    else await run(() => startTask(text), '任务创建失败，请稍后重试');
    focusSurface();
  }

  /** Once the view shows what has just changed. */
  const focusSurface = () => requestAnimationFrame(() => surface.current?.focus());

  async function startTask(text: string) {
    const id = await startConversation(text);
    // The user may have gone elsewhere meanwhile.
    if (surface.current) void navigate(`/chat/${id}`);
  }

  return (
    <div className={styles.composer} data-testid="composer">
      {conversationId && (
        <QueuedSends
          conversationId={conversationId}
          onEdit={(entry) => {
            restoreQueuedEntry(entry);
            focusSurface();
          }}
        />
      )}
      <div className={styles.box} data-new-task={!conversationId || undefined} inert={isStarting}>
        <EditingSurface
          key={draftKey}
          ref={surface}
          text={draft}
          label="任务描述"
          placeholder={conversationId ? '继续提问，或补充要求' : '描述你想完成的事'}
          onChange={(text) => setComposerDraft(draftKey, text)}
          onSubmit={submit}
        />
        <div className={styles.bar}>
          <TurnSettings conversationId={conversationId} />
          <SendButtons conversationId={conversationId} hasText={draft.trim() !== ''} onSend={submit} />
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
