import { X } from 'lucide-react';
import styles from './modal.module.css';

/** The corner button of a dialog that has no other button to close it. */
export function CloseButton({ label = '关闭', onClose }: { label?: string; onClose(): void }) {
  return (
    <button type="button" className={styles.close} aria-label={label} title={label} onClick={onClose}>
      <X />
    </button>
  );
}
