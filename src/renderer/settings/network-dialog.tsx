import { useT } from '../preferences/translate.ts';
import { CloseButton } from '../ui/close-button.tsx';
import { ModalShell } from '../ui/modal-shell.tsx';
import { NetworkSettings } from './network-settings.tsx';
import styles from './settings-page.module.css';

/** Network settings for the login page, for users who need a proxy to sign in. */
export function NetworkDialog({ onClose }: { onClose(): void }) {
  const t = useT();
  // Escape or a click outside must not lose the input.
  const dismiss = () => !document.querySelector('[data-unsaved]') && onClose();
  return (
    <ModalShell width={640} label={t('settings.network')} onClose={dismiss}>
      <div className={styles.single}>
        <section className={styles.page}>
          <h2 className={styles.title}>{t('settings.network')}</h2>
          <div className={styles.content}>
            <NetworkSettings />
          </div>
        </section>
        <CloseButton label={t('settings.close')} onClose={onClose} />
      </div>
    </ModalShell>
  );
}
