import { useState } from 'react';
import type { Result } from '#shared/bridge/app';
import { UPDATE_ERROR_MESSAGES, type UpdateState } from '#shared/desktop/updates';
import { zarn } from '../bridge/zarn.ts';
import { useUnsavedFirst } from '../dock/view/use-unsaved-first.tsx';
import { useConsent } from '../store/use-consent.tsx';
import { isTransferring } from '../transfers/index.ts';
import { Button } from '../ui/button.tsx';
import { MessageModal } from '../ui/message-modal.tsx';
import { useAction } from '../ui/use-action.ts';
import { ReleaseChanges } from './release-changes.tsx';
import { UpdateLogModal } from './update-log-modal.tsx';
import { downloadLabel } from './update-progress.ts';
import styles from './update-card-modal.module.css';

const RESTART_QUESTION = {
  title: '确认更新并重启？',
  desc: '有任务正在执行中，立即安装会结束当前进程，可能导致对话记录丢失。取消则不升级，建议等任务完成后再安装。',
  confirmText: '继续',
  cancelText: '取消',
};

interface UpdateCardModalProps {
  state: UpdateState;
  onClose(): void;
}

/** Shows a new release's changes, and downloads and then installs it. */
export function UpdateCardModal({ state, onClose }: UpdateCardModalProps) {
  const [isLogOpen, setLogOpen] = useState(false);
  const { busy, error, run } = useAction();
  const { askConsent, consentModal } = useConsent(RESTART_QUESTION);
  const { askUnsaved, unsavedModal } = useUnsavedFirst();
  const { status, currentVersion, changelog, installReady } = state;
  const isOffered = state.badge;

  const perform = (operation: () => Promise<unknown>) => void run(operation, UPDATE_ERROR_MESSAGES.unknown);
  const proceed = (operation: () => Promise<Result>) =>
    perform(async () => {
      const result = await operation();
      if (!result.ok) throw new Error(result.error);
    });

  function act(): void {
    if (!isOffered) perform(zarn.app.checkUpdate);
    else if (!installReady) proceed(zarn.app.installUpdate);
    else void apply();
  }

  /** The installer ends the application, and the window can't ask then. */
  async function apply(): Promise<void> {
    if (await askConsent({ isOtherWorkRunning: isTransferring() })) askUnsaved(() => proceed(zarn.app.applyUpdate));
  }

  function close() {
    // Keep the notice visible during a download.
    if (status !== 'downloading') void zarn.app.dismissUpdate();
    onClose();
  }

  return (
    <MessageModal
      title={titleOf(state)}
      error={error || state.error}
      onClose={close}
      buttons={
        <>
          {isOffered && (
            <button type="button" className={styles.log} onClick={() => setLogOpen(true)}>
              查看日志
            </button>
          )}
          <Button onClick={close}>{status === 'downloading' ? '后台下载' : '以后再说'}</Button>
          <Button
            kind="primary"
            disabled={busy || status === 'downloading' || status === 'checking'}
            onClick={act}
            autoFocus
          >
            {status === 'checking' ? '正在检查…' : isOffered ? downloadLabel(state) : '重新检查'}
          </Button>
        </>
      }
    >
      <p>
        当前版本 v{currentVersion}
        {state.forced && '，已停止支持，请尽快更新'}
      </p>
      {isOffered && changelog[0] && <ReleaseChanges release={changelog[0]} />}
      {isLogOpen && <UpdateLogModal changelog={changelog} onClose={() => setLogOpen(false)} />}
      {consentModal}
      {unsavedModal}
    </MessageModal>
  );
}

function titleOf({ badge, status, availableVersion }: UpdateState): string {
  if (badge) return `发现新版本 v${availableVersion}`;
  return status === 'up-to-date' ? '已是最新版本' : '检查更新';
}
