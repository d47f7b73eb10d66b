import type { ReactNode } from 'react';
import styles from './code-block.module.css';

interface CodeFrameProps {
  language: string;
  actions: ReactNode;
  children: ReactNode;
}

/** The bordered box around code or a diagram. */
export function CodeFrame({ language, actions, children }: CodeFrameProps) {
  return (
    <div className={styles.block}>
      <div className={styles.head}>
        <span className={styles.language}>{/^(?:text|txt|plain|plaintext)$/.test(language) ? '文本' : language}</span>
        {actions}
      </div>
      {children}
    </div>
  );
}
