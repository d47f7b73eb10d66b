import { Sparkles } from 'lucide-react';
import { useState } from 'react';
import { zarn } from '../bridge/zarn.ts';
import { Spinner } from '../ui/spinner.tsx';
import { useAction } from '../ui/use-action.ts';
import styles from './title-suggestions.module.css';

/** Asks the model for titles on request. */
export function TitleSuggestions({ taskId, onPick }: { taskId: string; onPick(title: string): void }) {
  const [titles, setTitles] = useState<string[]>([]);
  const { busy, error, run } = useAction();
  const suggest = () => run(async () => setTitles(await zarn.aux.suggestTitles(taskId)), '生成建议失败');

  return (
    <div className={styles.suggestions}>
      <button type="button" className={styles.suggest} aria-disabled={busy} onClick={() => void suggest()}>
        {busy ? <Spinner /> : <Sparkles />}
        {titles.length > 0 ? '换一批' : 'AI 生成任务名'}
      </button>
      {titles.map((title, index) => (
        <button key={index} type="button" className={styles.title} onClick={() => onPick(title)}>
          {title}
        </button>
      ))}
      {error && (
        <p className={styles.error} role="alert">
          生成建议失败，可手动输入
        </p>
      )}
    </div>
  );
}
