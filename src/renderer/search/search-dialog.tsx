import { Search, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useNavigate } from 'react-router-dom';
import { useStore } from 'zustand';
import { type ChatSearchHit, findNamed, SEARCH_QUERY_MAX_LENGTH } from '#shared/chat/search';
import { foundTextOf } from '../ui/found-text.ts';
import { ModalShell } from '../ui/modal-shell.tsx';
import { hitKey } from './message-search.ts';
import { ResultRow, ResultSection } from './search-rows.tsx';
import { SearchStatus } from './search-status.tsx';
import { type Candidate, useCandidates } from './use-candidates.ts';
import { useHeldOrder } from './use-held-order.ts';
import { useMessageSearch } from './use-message-search.ts';
import styles from './search-dialog.module.css';

/** More would push the messages out of view. */
const FIRST_TASKS = 5;
const MORE_TASKS = 50;

/** Finds tasks by their titles and projects, and messages by their text. */
export function SearchDialog({ onClose }: { onClose(): void }) {
  const [input, setInput] = useState('');
  // The core folds the white space of the messages too.
  const keyword = input.trim().replace(/\s+/g, ' ');
  const candidates = useCandidates();
  const search = useMessageSearch(keyword, candidates);
  const result = useStore(search.store, (state) => state.result);
  const isPending = useStore(search.store, (state) => state.pending);
  const navigate = useNavigate();
  const root = useRef<HTMLDivElement>(null);
  /** Enter was pressed before there was a result, and nothing else since. The first one is known at the end. */
  const opensFirst = useRef(false);
  useEffect(() => {
    if (isPending) return;
    if (opensFirst.current) root.current!.querySelector<HTMLElement>('[data-result]')?.click();
    opensFirst.current = false;
  }, [result, isPending]);

  function open(conversationId: string, hit?: ChatSearchHit): void {
    onClose();
    const state = hit && { focusMessageId: hit.messageId, foundText: foundTextOf(hit, keyword) };
    void navigate(`/chat/${conversationId}`, { state });
  }

  const describe = ({ conversation, project }: Candidate) => ({ name: conversation.title, project });
  const found = findNamed(candidates.values(), keyword, describe);
  const tasks = useHeldOrder(found, ({ conversation }) => conversation.id);
  const hits = useHeldOrder(result?.hits ?? [], hitKey);
  const hold = () => [tasks, hits].forEach((list) => list.hold());
  const release = () => [tasks, hits].forEach((list) => list.release());

  return (
    <ModalShell width={520} label="搜索" placement="top" onClose={onClose}>
      <div
        ref={root}
        className={styles.dialog}
        onPointerDown={() => (opensFirst.current = false)}
        onKeyDown={(event) => {
          opensFirst.current = !handleKey(event) && isPending;
          // The mouse may rest there while the user types.
          release();
        }}
      >
        <div className={styles.field}>
          <Search />
          <input
            type="text"
            aria-label="搜索任务和聊天记录"
            placeholder="搜索任务和聊天记录"
            autoComplete="off"
            spellCheck={false}
            maxLength={SEARCH_QUERY_MAX_LENGTH}
            value={input}
            onChange={(event) => setInput(event.target.value)}
            autoFocus
          />
          <button type="button" aria-label="关闭" title="关闭" onClick={onClose}>
            <X />
          </button>
        </div>
        <div key={keyword} className={styles.results} onPointerMove={hold} onPointerLeave={release}>
          <TaskResults tasks={tasks.rows} isFound={!!keyword} onOpen={open} />
          <ResultSection label="聊天记录">
            {hits.rows.flatMap((hit) => {
              const candidate = candidates.get(hit.conversationId);
              return candidate ? <ResultRow key={hitKey(hit)} candidate={candidate} hit={hit} onOpen={open} /> : [];
            })}
          </ResultSection>
          {!!result?.nextOffset && (
            <button type="button" className={styles.more} disabled={isPending} onClick={search.loadMore}>
              加载更多
            </button>
          )}
        </div>
        {keyword && <SearchStatus search={search} />}
      </div>
    </ModalShell>
  );
}

interface TaskResultsProps {
  tasks: readonly Candidate[];
  /** Otherwise only the newest are of interest. */
  isFound: boolean;
  onOpen(conversationId: string): void;
}

function TaskResults({ tasks, isFound, onOpen }: TaskResultsProps) {
  const [shown, setShown] = useState(FIRST_TASKS);
  return (
    <>
      <ResultSection label={isFound ? '任务' : '最近的任务'}>
        {tasks.slice(0, shown).map((candidate) => (
          <ResultRow key={candidate.conversation.id} candidate={candidate} onOpen={onOpen} />
        ))}
      </ResultSection>
      {isFound && tasks.length > shown && (
        <button type="button" className={styles.more} onClick={() => setShown(shown + MORE_TASKS)}>
          还有 {tasks.length - shown} 个任务
        </button>
      )}
    </>
  );
}

/**
 * The arrow keys move between the input and the results. Enter in the input opens the first result. Returns false if
 * there is none yet.
 */
function handleKey(event: KeyboardEvent<HTMLElement>): boolean {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const isEnterInInput = event.key === 'Enter' && event.target instanceof HTMLInputElement;
  if (!(step || isEnterInInput) || event.nativeEvent.isComposing) return true;
  event.preventDefault();
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('input, [data-result]')];
  if (step) stops[stops.indexOf(event.target as HTMLElement) + step]?.focus();
  else stops[1]?.click();
  return step !== undefined || stops.length > 1;
}
