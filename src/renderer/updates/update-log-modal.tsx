import type { ChangelogRelease } from '#shared/desktop/updates';
import { Button } from '../ui/button.tsx';
import { MessageModal } from '../ui/message-modal.tsx';
import { ReleaseChanges } from './release-changes.tsx';
import styles from './update-log-modal.module.css';

interface UpdateLogModalProps {
  /** Newest first. Undefined until loaded. */
  changelog?: ChangelogRelease[];
  onClose(): void;
}

export function UpdateLogModal({ changelog = [], onClose }: UpdateLogModalProps) {
  return (
    <MessageModal title="更新日志" onClose={onClose} buttons={<Button onClick={onClose}>关闭</Button>}>
      {changelog.length === 0 && <p>还没有更新日志，有新版本后会显示在这里</p>}
      {changelog.map((release) => (
        <section key={release.version} className={styles.release}>
          <h3 className={styles.version}>
            v{release.version} <small>{release.date}</small>
          </h3>
          <ReleaseChanges release={release} />
        </section>
      ))}
    </MessageModal>
  );
}
