import { useStore } from 'zustand';
import { Spinner } from '../ui/spinner.tsx';
import type { MessageSearch } from './message-search.ts';
import styles from './search-dialog.module.css';

/** The line under the results: progress, a failure, or the number of hits. */
export function SearchStatus({ search }: { search: MessageSearch }) {
  const { pending, error, isSlow, progress, result } = useStore(search.store);
  const failedCount = result?.failedConversationIds.length ?? 0;

  if (pending) {
    return (
      <div className={styles.status}>
        <Spinner />
        <p>
          正在搜索 {progress.scanned}/{progress.total} 个任务，已找到 {progress.found} 条
          {isSlow && '。聊天记录较多，还需要一些时间'}
        </p>
        <button type="button" onClick={search.stop}>
          停止
        </button>
      </div>
    );
  }
  const summary = result?.total ? `共 ${result.total} 条聊天记录` : '没有找到相关的聊天记录';
  return (
    <div className={styles.status} data-failed={!!error}>
      <p role={error ? 'alert' : 'status'}>
        {error || summary + (failedCount > 0 ? `，另有 ${failedCount} 个任务未能读取` : '')}
      </p>
      {(error || failedCount > 0) && (
        <button type="button" onClick={search.retry}>
          重试
        </button>
      )}
    </div>
  );
}
