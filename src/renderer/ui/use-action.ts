import { useRef, useState } from 'react';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';

/** One thing that a view does at a time, with its failure as the user reads it. */
export function useAction() {
  const isRunning = useRef(false);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');

  /** A call during another one does nothing: a second press comes before the button is disabled. */
  async function run(action: () => Promise<unknown>, failure: string): Promise<void> {
    if (isRunning.current) return;
    isRunning.current = true;
    setBusy(true);
    setError('');
    try {
      await action();
    } catch (thrown) {
      setError(friendlyIpcErrorMessage(thrown, failure));
    } finally {
      isRunning.current = false;
      setBusy(false);
    }
  }

  return { busy, error, run };
}
