import { useRef, useState } from 'react';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';

/** Like `useAction`, with a busy state and an error for each item of a list. */
export function useItemActions() {
  const running = useRef(new Set<string>());
  const [busyIds, setBusyIds] = useState<ReadonlySet<string>>(new Set());
  const [actionErrors, setErrors] = useState<Record<string, string>>({});

  const setError = (id: string, text: string) => setErrors((errors) => ({ ...errors, [id]: text }));
  const isBusy = (id: string) => running.current.has(id);

  async function whileBusy<Result>(ids: string[], action: () => Promise<Result>): Promise<Result> {
    for (const id of ids) running.current.add(id);
    setBusyIds(new Set(running.current));
    try {
      return await action();
    } finally {
      for (const id of ids) running.current.delete(id);
      setBusyIds(new Set(running.current));
    }
  }

  /** Resolves to whether the action ran and succeeded. A call for a busy item is ignored. */
  async function run(id: string, action: () => Promise<void>, failure: string): Promise<boolean> {
    if (isBusy(id)) return false;
    setError(id, '');
    try {
      await whileBusy([id], action);
      return true;
    } catch (error) {
      setError(id, friendlyIpcErrorMessage(error, failure));
      return false;
    }
  }

  return { busyIds, actionErrors, isBusy, setError, whileBusy, run };
}
