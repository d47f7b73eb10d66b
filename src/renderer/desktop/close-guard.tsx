import { useEffect, useState } from 'react';
import { delay } from '#shared/lib/async';
import { zarn } from '../bridge/zarn.ts';
import { isRunActive } from '../chat-model/run.ts';
import { useAppStore } from '../store/index.ts';
import { ConfirmModal } from '../ui/confirm-modal.tsx';
import { UnsavedGuard } from './unsaved-guard.tsx';

const TRAY_CHECK_MS = 5000;

/** Asks before the window closes, if that would lose changes, or quit the application while a task runs. */
export function CloseGuard() {
  const isBusy = useAppStore((state) => Object.values(state.runs).some(isRunActive));
  return <UnsavedGuard>{(mayAsk) => isBusy && <ActiveGuard mayAsk={mayAsk} />}</UnsavedGuard>;
}

function ActiveGuard({ mayAsk }: { mayAsk: boolean }) {
  const [isAsking, setAsking] = useState(false);

  useEffect(() => {
    const done = new AbortController();
    const guard = async () => {
      // The tray may go away while the task runs.
      while (!(await zarn.window.prepareCloseGuard())) await delay(TRAY_CHECK_MS, done.signal);
      // The core dismisses the browser's own question and sends `closeRequested`.
      addEventListener('beforeunload', (event) => event.preventDefault(), { signal: done.signal });
    };
    guard().catch(() => undefined);
    return () => done.abort();
  }, []);
  useEffect(() => zarn.window.onCloseRequested(() => setAsking(mayAsk)), [mayAsk]);

  if (!isAsking) return null;
  return (
    <ConfirmModal
      danger
      title="退出 PelvoDevu？"
      desc="还有任务正在运行，退出会中断它们。"
      confirmText="退出"
      onConfirm={() => void zarn.app.quit().catch(() => undefined)}
      onClose={() => setAsking(false)}
    />
  );
}
