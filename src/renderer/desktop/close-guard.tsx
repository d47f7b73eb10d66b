import { useEffect, useEffectEvent, useState } from 'react';
import { flushSync } from 'react-dom';
import { delay } from '#shared/lib/async';
import { zarn } from '../bridge/zarn.ts';
import { isRunActive } from '../chat-model/run.ts';
import { UnsavedDialog } from '../dock/view/unsaved-dialog.tsx';
import type { AppState } from '../store/app-store.ts';
import { useAppStore } from '../store/index.ts';
import { hasUnsentTask } from '../store/new-conversation.ts';
import { willQueueGoOn } from '../store/queue.ts';
import { useUnsavedTabs } from '../store/unsaved-tabs.ts';
import { TRANSFER_WARNING, isTransferring, useUploadTaskStore } from '../transfers/index.ts';
import { ConfirmModal } from '../ui/confirm-modal.tsx';
import { useLostChanges } from './lost-changes.ts';

/** How long the window may take to close before it is guarded again. */
const CLOSING_MS = 2000;
const TRAY_CHECK_MS = 5000;

type LeaveRequest = 'close' | 'quit';

/** Returns what leaving would interrupt, or an empty text. */
function describeInterruption(request: LeaveRequest, endsTasks: boolean): string {
  return [
    endsTasks && '还有任务正在运行，退出会中断它们。',
    isTransferring() && TRANSFER_WARNING,
    useAppStore.getState().lacksSavedTexts && '还没发送的内容无法保存到磁盘，现在离开可能会丢失。',
    hasUnsentTask(useAppStore.getState()) && '刚发送的任务还没有开始，现在离开会取消它。',
    request === 'close' && hasQueue(useAppStore.getState()) && '排队的消息要等窗口再次打开才会发送。',
  ]
    .filter(Boolean)
    .join('');
}

/** Whether messages would be sent while the window is closed, if it could send them. */
function hasQueue(state: AppState): boolean {
  // The question of a new task is queued too, until its files are uploaded. `hasUnsentTask` covers it.
  return Object.keys(state.queuedSends).some((id) => !(id in state.stagedConversations) && willQueueGoOn(state, id));
}

/** Whether a task runs that would end with the window, because there is no tray to which it could close. */
function useEndsTasks(): boolean {
  const isBusy = useAppStore((state) => Object.values(state.runs).some(isRunActive));
  const [lacksTray, setLacksTray] = useState(false);
  useEffect(() => {
    if (!isBusy) return;
    const done = new AbortController();
    const watchTray = async () => {
      // The tray may go away while the task runs.
      while (!(await zarn.window.prepareCloseGuard())) await delay(TRAY_CHECK_MS, done.signal);
      if (!done.signal.aborted) setLacksTray(true);
    };
    watchTray().catch(() => undefined);
    return () => {
      done.abort();
      setLacksTray(false);
    };
  }, [isBusy]);
  return isBusy && lacksTray;
}

/**
 * Asks before the window takes unsaved changes, running file transfers or a task that is still being created with it,
 * leaves queued messages waiting, or quits the application while a task runs. Closing to the tray ends the page too.
 */
export function CloseGuard() {
  const hasUnsaved = useUnsavedTabs((tabs) => Object.keys(tabs).length > 0);
  const hasTransfers = useUploadTaskStore(isTransferring);
  const isSending = useAppStore((state) => state.lacksSavedTexts || hasUnsentTask(state) || hasQueue(state));
  const endsTasks = useEndsTasks();
  const mustAsk = isSending || hasUnsaved || hasTransfers || endsTasks;
  const [request, setRequest] = useState<LeaveRequest>();
  /** Stays until the user has decided, even if the work ends meanwhile: a task that has just started must not be quit. */
  const [interruption, setInterruption] = useState('');
  const [isClosing, setClosing] = useState(false);
  useLostChanges(isClosing);

  const ask = useEffectEvent((requested: LeaveRequest) => {
    const effect = endsTasks ? 'quit' : requested;
    setRequest(effect);
    setInterruption(describeInterruption(effect, endsTasks));
  });

  useEffect(() => {
    if (isClosing) {
      const timer = setTimeout(() => setClosing(false), CLOSING_MS);
      return () => clearTimeout(timer);
    }
    if (!mustAsk) return;
    const report = (isHeld: boolean) => void zarn.window.setUnsavedChanges(isHeld).catch(() => undefined);
    const stops = [zarn.window.onCloseRequested(() => ask('close')), zarn.window.onQuitRequested(() => ask('quit'))];
    report(true);
    // The core dismisses the browser's own question and sends `closeRequested`.
    addEventListener('beforeunload', refuse);
    return () => {
      report(false);
      removeEventListener('beforeunload', refuse);
      for (const stop of stops) stop();
    };
  }, [mustAsk, isClosing]);
  function cancel(): void {
    setRequest(undefined);
    setInterruption('');
  }

  function proceed(): void {
    // The listener must be gone before the browser asks the page again.
    flushSync(() => {
      setClosing(true);
      cancel();
    });
    (request === 'quit' ? zarn.app.quit() : zarn.window.close()).catch(() => undefined);
  }

  const tabIds = Object.keys(useUnsavedTabs.getState());
  return (
    <>
      {request && interruption ? (
        <ConfirmModal
          danger
          title={request === 'quit' ? '退出 PelvoDevu？' : '关闭窗口？'}
          desc={interruption}
          confirmText={request === 'quit' ? '退出' : '关闭'}
          onConfirm={() => setInterruption('')}
          onClose={cancel}
        />
      ) : (
        // Without unsaved tabs, it proceeds at once.
        request && <UnsavedDialog tabIds={tabIds} onProceed={proceed} onCancel={cancel} />
      )}
    </>
  );
}

function refuse(event: Event): void {
  event.preventDefault();
}
