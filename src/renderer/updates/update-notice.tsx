import { X } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { UpdateState } from '#shared/desktop/updates';
import { zarn } from '../bridge/zarn.ts';
import { InstallingProgressModal } from './installing-progress-modal.tsx';
import { UpdateCardModal } from './update-card-modal.tsx';
import { downloadLabel } from './update-progress.ts';
import { useUpdateState } from './use-update-state.ts';
import styles from './update-notice.module.css';

const CARD_AUTO_HIDE_MS = 60_000;

/** A non-blocking notice about a new release. */
export function UpdateNotice() {
  const state = useUpdateState();
  const [isOpen, setOpen] = useState(false);
  if (!state) return null;
  if (state.status === 'installing') return <InstallingProgressModal version={state.availableVersion} />;
  return (
    <>
      {state.notice === 'available' && <Notice state={state} isOpen={isOpen} onOpen={() => setOpen(true)} />}
      {isOpen && <UpdateCardModal state={state} onClose={() => setOpen(false)} />}
    </>
  );
}

function Notice({ state, isOpen, onOpen }: { state: UpdateState; isOpen: boolean; onOpen(): void }) {
  const staysVisible = isOpen || state.status === 'downloading' || state.installReady || state.forced;

  useEffect(() => {
    if (staysVisible) return;
    const timer = setTimeout(() => void zarn.app.dismissUpdate(), CARD_AUTO_HIDE_MS);
    return () => clearTimeout(timer);
  }, [staysVisible]);

  return (
    <div className={styles.notice} role="status">
      <button type="button" className={styles.open} onClick={onOpen}>
        新版本 v{state.availableVersion}
        <small>{downloadLabel(state)}</small>
      </button>
      {/* During a download, the next progress report would show the notice again. */}
      {state.status !== 'downloading' && (
        <button
          type="button"
          className={styles.close}
          aria-label="以后再说"
          onClick={() => void zarn.app.dismissUpdate()}
        >
          <X />
        </button>
      )}
    </div>
  );
}
