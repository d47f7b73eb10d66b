/*
 * Fetches suggested names for a task from its prompt and shows them as buttons. The hook holds the
 * latest batch and the state of the request, and `SuggestionChips` renders what it is given and
 * hands clicks back to its parent.
 */
import { useState } from 'react';
import { ORVASH_PAGE, reportClick } from '../../analytics/index.ts';
import { zarn } from '../../bridge/zarn.ts';
import { useAction } from '../../ui/use-action.ts';
import styles from './editor.module.css';

const SHOWN_SUGGESTIONS = 3;

export function useNameSuggestions(prompt: string) {
  // Created once per mount, so repeated requests from the same dialog share one key.
  const [cronNameSessionKey] = useState(() => crypto.randomUUID());
  const [items, setItems] = useState<string[]>([]);
  const { busy, error, run } = useAction();

  async function request(): Promise<void> {
    reportClick(ORVASH_PAGE.automation, { aid: 'cron_name_suggest_click', text: 'AI 生成任务名' });
    try {
      setItems(await zarn.aux.suggestCronNames(prompt.trim(), cronNameSessionKey));
    } catch (failure) {
      // The old names must go, because `SuggestionChips` shows the error only when there are none.
      // Throwing again lets `useAction` record the failure.
      setItems([]);
      throw failure;
    }
  }

  return {
    items,
    loading: busy,
    errorText: error && '生成建议失败，可手动输入',
    // A blank prompt sends nothing and leaves the current names in place.
    fetchNameSuggestions: () => void (prompt.trim() && run(request, '生成建议失败')),
  };
}

interface SuggestionChipsProps {
  items: string[];
  loading: boolean;
  errorText: string;
  onPick(name: string): void;
  onRefresh(): void;
}

/** The row keeps its height while it is empty, so the dialog doesn't jump. */
export function SuggestionChips({ items, loading, errorText, onPick, onRefresh }: SuggestionChipsProps) {
  return (
    <div className={styles.suggestions} aria-live="polite">
      {items.slice(0, SHOWN_SUGGESTIONS).map((name) => (
        <button key={name} type="button" className={styles.chip} title={name} onClick={() => onPick(name)}>
          {name}
        </button>
      ))}
      {items.length > 0 && (
        <button
          type="button"
          className={styles.link}
          disabled={loading}
          title={loading ? '正在生成新一批建议…' : undefined}
          onClick={onRefresh}
        >
          {loading ? <span className={styles.spinning}>↻</span> : '↻ 换一批'}
        </button>
      )}
      {items.length === 0 && <span className={styles.problem}>{errorText}</span>}
    </div>
  );
}
