/*
 * Fetches the scheduled tasks of a computer through `queryTasks` and lists them with their next
 * run. `jobs` holds the whole progress: undefined while loading, `'failed'`, or the list. A
 * refresh leaves the old content in place until the new answer arrives.
 */
import { useEffect, useState } from 'react';
import { type Fields, fieldsOf, itemsOf } from '#shared/lib/fields';
import type { PhoneLink } from './phone-link.ts';

const LIST_QUERY = { action: 'list', params: { includeDisabled: true, limit: 200 } };

function describeNextRun({ enabled, state }: Fields): string {
  const { nextRunAtMs } = fieldsOf(state);
  // Tested first, so a paused task shows as paused even if it still has a next run time.
  if (enabled === false) return '已暂停';
  if (typeof nextRunAtMs !== 'number') return '不再执行';
  return `下次 ${new Date(nextRunAtMs).toLocaleString('zh-CN', { dateStyle: 'short', timeStyle: 'short' })}`;
}

/** The scheduled tasks of the computer that is online. */
export function TaskList({ link, deviceId }: { link: PhoneLink; deviceId: string | undefined }) {
  const [jobs, setJobs] = useState<Fields[] | 'failed'>();
  // The number itself isn't shown; raising it makes the effect below run again.
  const [refreshCount, setRefreshCount] = useState(0);
  useEffect(() => {
    // Hooks can't be skipped, so the case without a computer is handled inside the effect.
    if (!deviceId) return;
    link.queryTasks(deviceId, LIST_QUERY).then(
      (answer) => setJobs(itemsOf(answer.jobs)),
      () => setJobs('failed'),
    );
  }, [link, deviceId, refreshCount]);

  if (!deviceId) return <p className="empty">电脑在线时才能查看它的定时任务</p>;
  if (!jobs) return <p className="empty">正在读取…</p>;
  return (
    <>
      <button onClick={() => setRefreshCount(refreshCount + 1)}>刷新</button>
      {jobs === 'failed' || jobs.length === 0 ? (
        <p className="empty">{jobs === 'failed' ? '没能读取定时任务' : '这台电脑还没有定时任务'}</p>
      ) : (
        <ul aria-label="定时任务" className="list">
          {jobs.map((job) => (
            <li key={String(job.id)}>
              <span className="title grow">{String(job.name)}</span>
              <span className="hint">{describeNextRun(job)}</span>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}
