import { useRef, useState } from 'react';
import { friendlyIpcErrorMessage } from '../bridge/errors.ts';

/** Runs one async action at a time, and tracks its busy state and user-facing error. */
export function useAction() {
  const isRunning = useRef(false);
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');

  /** Ignores calls while an action is running, since a second click can arrive before the button is disabled. */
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
