import type { ComponentProps, TextareaHTMLAttributes } from 'react';
import styles from './text-field.module.css';

export function TextField(props: ComponentProps<'input'>) {
  return <input type="text" autoComplete="off" spellCheck={false} {...props} className={styles.field} />;
}

export function TextArea(props: TextareaHTMLAttributes<HTMLTextAreaElement>) {
  return <textarea spellCheck={false} {...props} className={`${styles.field} ${styles.area}`} />;
}
