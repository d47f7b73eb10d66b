import type { ReactNode } from 'react';
import styles from './code-block.module.css';

interface CodeFrameProps {
  language: string;
  actions: ReactNode;
  children: ReactNode;
}

function languageLabel(language: string): string {
  return /^(?:text|txt|plain|plaintext)$/.test(language) ? '文本' : language || '代码';
}

/** The bordered box around code or a diagram. */
export function CodeFrame({ language, actions, children }: CodeFrameProps) {
  return (
    <div className={styles.block}>
      <div className={styles.head} data-uncopied>
        <span className={styles.language}>{languageLabel(language)}</span>
        {actions}
      </div>
      {children}
    </div>
  );
}
