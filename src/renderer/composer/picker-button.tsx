import { ChevronDown } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import styles from './picker-button.module.css';

interface PickerButtonProps extends ComponentProps<'button'> {
  icon?: ReactNode;
  /** Shows only the icon where the labels would leave no room for the folder's name. */
  hidesLabel?: boolean;
}

/** A menu trigger that shows the current selection. */
export function PickerButton({ icon, hidesLabel, children, ...props }: PickerButtonProps) {
  return (
    <button type="button" {...props} className={styles.button} data-hides-label={hidesLabel}>
      {icon}
      <span className={styles.label}>{children}</span>
      <ChevronDown />
    </button>
  );
}
