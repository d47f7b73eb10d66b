import type { ButtonHTMLAttributes } from 'react';
import styles from './button.module.css';

interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  kind?: 'quiet' | 'primary' | 'danger';
  /** For cards and table rows. */
  small?: boolean;
}

export function Button({ kind = 'quiet', small, className = '', ...props }: ButtonProps) {
  const classes = `${styles.button} ${styles[kind] ?? ''} ${small ? styles.small : ''} ${className}`;
  return <button type="button" {...props} className={classes} />;
}
