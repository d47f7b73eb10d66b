import type { ComponentProps, ComponentType } from 'react';
import { visibleText } from '#shared/lib/visible-text';
import styles from './icon-button.module.css';

interface IconButtonProps extends ComponentProps<'button'> {
  icon: ComponentType;
  label: string;
}

export function IconButton({ icon: Icon, label, ...props }: IconButtonProps) {
  const shown = visibleText(label);
  return (
    <button type="button" className={styles.button} title={shown} aria-label={shown} {...props}>
      <Icon />
    </button>
  );
}
