import { ArrowDown } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { zarn } from '../../bridge/zarn.ts';
import { assignPersistedTurnRuns, type ChatTurn } from '../../chat-model/turns.ts';
import { turnOutcomes, useAppStore } from '../../store/index.ts';
import { Spinner } from '../../ui/spinner.tsx';
import { CloudHistorySyncFloat } from './history-sync-float.tsx';
import { LazyTurn } from './lazy-turn.tsx';
import { OnceVisible } from './once-visible.ts';
import { useFadingScrollbar } from './use-fading-scrollbar.ts';
import { useFocusMessage } from './use-focus-message.ts';
import { useFollowOutput } from './use-follow-output.ts';
import { useOlderTurns } from './use-older-turns.ts';
import { useReadingPlace } from './use-reading-place.ts';
import styles from './turn-list.module.css';

const LAZY_TURN_MARGIN = '1200px 0px';
/** When the list opens scrolled to the bottom, so many turns or characters fill any window. */
const EAGER_TURN_COUNT = 6;
const EAGER_LENGTH = 10_000;

interface TurnListProps {
  conversationId: string;
  turns: ChatTurn[];
  /** The latest history is still being read. */
  isSyncing: boolean;
}

export function TurnList({ conversationId, turns, isSyncing }: TurnListProps) {
  const view = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const [visibility] = useState(() => new OnceVisible(view, LAZY_TURN_MARGIN));
  const runStatus = useAppStore((state) => state.runs[conversationId]?.status);
  const { isAway, follow, release } = useFollowOutput(view, content);
  useReadingPlace(conversationId, view, release);
  useFadingScrollbar(view);
  const { paging, retry } = useOlderTurns(conversationId, view, turns);
  const focusedTurnId = useFocusMessage({ conversationId, view, turns, isSyncing, stopFollowing: release });

  const firstEager = firstEagerTurn(turns);

  // Read on every render, because outcomes are stored as each turn ends.
  const outcomes = turnOutcomes.readConversationRunOutcomes(conversationId);
  const persisted = useMemo(() => assignPersistedTurnRuns(outcomes, turns), [outcomes, turns]);

  useEffect(() => {
    if (runStatus === 'submitting') follow();
  }, [runStatus, follow]);
  // Who comes from a notification wants to see its news, although the task may be open at an earlier place.
  useEffect(() => zarn.chat.onOpenRequested((id) => id === conversationId && follow()), [conversationId, follow]);

  return (
    <div className={styles.frame}>
      <div ref={view} className={styles.view} tabIndex={0} role="region" aria-label="对话内容" data-testid="chat-list">
        <div ref={content} className={styles.column}>
          {turns.map((turn, index) => (
            <LazyTurn
              key={turn.id}
              turn={turn}
              nextTurnStart={turns[index + 1]?.user?.createdAt}
              isLastTurn={index === turns.length - 1}
              persisted={persisted[index]}
              visibility={visibility}
              forceMount={index >= firstEager || turn.id === focusedTurnId}
            />
          ))}
        </div>
      </div>
      <CloudHistorySyncFloat syncing={isSyncing} />
      {paging?.loading && (
        <div className={styles.older} role="status">
          <Spinner /> 正在加载更早的消息
        </div>
      )}
      {paging?.error && (
        <div className={styles.older} role="alert" title={paging.error}>
          更早的消息加载失败
          <button type="button" className={styles.retry} onClick={retry}>
            重试
          </button>
        </div>
      )}
      {isAway && (
        <button type="button" className={styles.toBottom} aria-label="回到底部" title="回到底部" onClick={follow}>
          <ArrowDown />
        </button>
      )}
    </div>
  );
}

function firstEagerTurn(turns: readonly ChatTurn[]): number {
  let first = turns.length;
  let length = 0;
  while (first > 0 && turns.length - first < EAGER_TURN_COUNT && length < EAGER_LENGTH) {
    first -= 1;
    // The texts before the last one may be folded.
    const text = turns[first]!.responses.at(-1)?.blocks.findLast((block) => block.type === 'text');
    length += text?.text.length ?? 0;
  }
  return first;
}
