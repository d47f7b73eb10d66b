import { ChevronDown } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import styles from './picker-button.module.css';

interface PickerButtonProps extends ComponentProps<'button'> {
  icon?: ReactNode;
}

/** A menu trigger that shows the current selection. */
export function PickerButton({ icon, children, ...props }: PickerButtonProps) {
  return (
    <button type="button" {...props} className={styles.button}>
      {icon}
      {children && <span className={styles.label}>{children}</span>}
      {children && <ChevronDown />}
    </button>
  );
}
