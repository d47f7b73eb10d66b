import { ArrowUp, Square } from 'lucide-react';
import { isRunActive } from '../chat-model/run.ts';
import { useAppStore } from '../store/index.ts';
import { questionElsewhere } from '../store/queue.ts';
import { useClickGuard } from '../ui/click-guard.ts';
import { Spinner } from '../ui/spinner.tsx';
import { focusComposer } from './editing-surface.tsx';
import styles from './send-buttons.module.css';

interface SendButtonsProps {
  conversationId: string | undefined;
  canSend: boolean;
  onSend(): void;
}

/** While the agent runs or attachments are uploaded for it, shows a stop button, and sending adds to the queue. */
export function SendButtons({ conversationId = '', canSend, onSend }: SendButtonsProps) {
  const activeStatus = useAppStore(({ runs, preparingSends }) => {
    const run = runs[conversationId];
    return isRunActive(run) ? run.status : preparingSends[conversationId] && 'preparing';
  });
  // It can't be stopped from here, because the cloud doesn't tell its id.
  const isBusyElsewhere = useAppStore((state) => questionElsewhere(state, conversationId) !== undefined);
  const abortConversation = useAppStore((state) => state.abortConversation);
  const isStopping = activeStatus === 'stopping';
  // It takes the place of the send button, also after a message for the queue.
  const isInItsPlace = Boolean(activeStatus) && !canSend;
  const isGuarded = useClickGuard(isInItsPlace ? conversationId : '') && isInItsPlace;
  const stopLabel = isStopping ? '正在停止' : '停止';
  const sendLabel = activeStatus || isBusyElsewhere ? '加入队列' : '发送';

  function stop(): void {
    void abortConversation(conversationId);
    // The button disappears. A click has left the focus where the user is typing, such as in the terminal.
    if (document.activeElement?.matches('[data-testid="composer-stop"]')) focusComposer();
  }

  return (
    // Clicking must not take the focus from the editor.
    <span className={styles.buttons} onMouseDown={(event) => event.preventDefault()}>
      {activeStatus && (
        <button
          type="button"
          className={`${styles.button} ${styles.stop}`}
          title={stopLabel}
          aria-label={stopLabel}
          data-testid="composer-stop"
          disabled={isStopping}
          // A key can't have been meant for the send button.
          aria-disabled={isGuarded || undefined}
          onClick={({ detail }) => (detail > 0 && isGuarded) || stop()}
        >
          {isStopping ? <Spinner /> : <Square />}
        </button>
      )}
      {(canSend || !activeStatus) && (
        <button
          type="button"
          className={`${styles.button} ${styles.send}`}
          title={sendLabel}
          aria-label={sendLabel}
          data-testid="composer-send"
          disabled={!canSend}
          onClick={onSend}
        >
          <ArrowUp />
        </button>
      )}
    </span>
  );
}
