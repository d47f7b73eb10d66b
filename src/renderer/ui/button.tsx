import type { ButtonHTMLAttributes } from 'react';
import styles from './button.module.css';

interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  kind?: 'quiet' | 'primary' | 'danger';
}

export function Button({ kind = 'quiet', className = '', ...props }: ButtonProps) {
  return <button type="button" {...props} className={`${styles.button} ${styles[kind] ?? ''} ${className}`} />;
}
