import { ArrowUp, type LucideIcon, Pencil, X } from 'lucide-react';
import { useState } from 'react';
import { visibleText } from '#shared/lib/visible-text';
import { cardTitle, type ComposerEntry } from '../chat-model/composer-entry.ts';
import { hasPendingHitlConfirmation, isRunActive } from '../chat-model/run.ts';
import { skillDisplayOf } from '../market/market-snapshot.ts';
import { useAppStore } from '../store/index.ts';
import { entriesToSend, willQueueGoOn } from '../store/queue.ts';
import { useAnnouncement } from '../ui/announce.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Spinner } from '../ui/spinner.tsx';
import { useClock } from '../ui/use-clock.ts';
import { focusComposer } from './editing-surface.tsx';
import { restoreQueuedEntry } from './submission.ts';
import styles from './queued-sends.module.css';

/** More than fits in a line. Laying out a whole pasted file would take seconds. */
const SHOWN_LENGTH = 300;

/** The messages queued while the agent was running. */
export function QueuedSends({ conversationId }: { conversationId: string }) {
  const entries = useAppStore((state) => state.queuedSends[conversationId]);
  const isNext = useAppStore((state) => willQueueGoOn(state, conversationId));
  const isAsked = useAppStore(({ runs }) => hasPendingHitlConfirmation(runs[conversationId]));
  const isAtWork = useAppStore(({ runs }) => isRunActive(runs[conversationId]));
  const preparingId = useAppStore((state) => state.preparingSends[conversationId]);
  const sendQueuedEntryNow = useAppStore((state) => state.sendQueuedEntryNow);
  const removeQueuedSend = useAppStore((state) => state.removeQueuedSend);
  const reorderQueuedSends = useAppStore((state) => state.reorderQueuedSends);
  const [draggedId, setDraggedId] = useState<string>();
  // Another device may fall silent, and nothing in the store changes then.
  useClock(isNext && !isAtWork);

  let queueState = '排队已暂停，可以立即发送或取回编辑';
  if (isNext) queueState = `${entriesToSend(entries ?? []).length} 条消息将在本轮结束后依次发送`;
  if (isNext && isAsked) queueState = '助手在等你回答上面的问题，之后才会发送这条消息';
  useAnnouncement(entries && !preparingId && queueState);
  if (!entries) return null;

  function moveDragged(position: number): void {
    if (!draggedId) return;
    const others = entries!.map(({ id }) => id).filter((id) => id !== draggedId);
    reorderQueuedSends(conversationId, others.toSpliced(position, 0, draggedId));
  }

  const isUploading = entries.some(({ id, files = [] }) => id === preparingId && files.length > 0);
  const preparingState = isUploading ? '附件上传完成后自动发送' : '准备好后自动发送';
  return (
    <section className={styles.queue} aria-label="排队的消息" data-testid="composer-queue">
      <p className={styles.state}>{preparingId ? preparingState : queueState}</p>
      <ul className={styles.entries}>
        {entries.map((entry, position) => (
          <li
            key={entry.id}
            className={styles.entry}
            draggable={entries.length > 1}
            data-dragged={entry.id === draggedId}
            data-testid="composer-queued"
            onDragStart={() => setDraggedId(entry.id)}
            onDragEnter={() => moveDragged(position)}
            onDragOver={(event) => draggedId && event.preventDefault()}
            onDragEnd={() => setDraggedId(undefined)}
          >
            <EntryText entry={entry} />
            {entry.id === preparingId ? (
              <span className={styles.preparing}>
                <Spinner />
              </span>
            ) : (
              <>
                {' '}
                <EntryButton
                  icon={ArrowUp}
                  label={isAtWork ? '停止当前工作并发送' : '立即发送'}
                  onClick={() => sendQueuedEntryNow(conversationId, entry.id)}
                />
                <EntryButton icon={Pencil} label="取回编辑" onClick={() => restoreQueuedEntry(entry)} />
                <EntryButton icon={X} label="删除" onClick={() => removeQueuedSend(conversationId, entry.id)} />
              </>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}

function EntryText({ entry }: { entry: ComposerEntry }) {
  const shown = {
    ...entry,
    text: entry.text.slice(0, SHOWN_LENGTH),
    skillNames: entry.skillNames?.map(skillDisplayOf),
  };
  const title = visibleText(cardTitle(shown));
  return (
    <span className={styles.text} title={title}>
      {title.replace('\n———\n', ' · ')}
    </span>
  );
}

/** The entry leaves the queue with its buttons, and the focus goes on to the text. */
function EntryButton({ onClick, ...look }: { icon: LucideIcon; label: string; onClick(): void }) {
  function choose(): void {
    onClick();
    focusComposer();
  }
  return <IconButton {...look} onClick={choose} />;
}
