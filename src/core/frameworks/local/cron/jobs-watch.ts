import { watchFile } from '#core/base';

const DEBOUNCE_MS = 300;

/** Calls `onChange` when the gateway's jobs file changes, for example when the agent creates a task. */
export function watchCronJobs(file: string, onChange: () => void): () => void {
  let timer: NodeJS.Timeout | undefined;
  const stop = watchFile(file, () => {
    clearTimeout(timer);
    timer = setTimeout(onChange, DEBOUNCE_MS);
  });
  return () => {
    clearTimeout(timer);
    stop();
  };
}
