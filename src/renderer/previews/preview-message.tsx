import { createContext, type ReactNode, use } from 'react';
import { Button } from '../ui/button.tsx';
import { openOutside } from './open-outside.ts';
import type { PreviewSource } from './use-preview-read.ts';
import styles from './preview-message.module.css';

/** The file that the viewers below show. Where one fails, the user can open the file in another application. */
export const ShownFileContext = createContext<PreviewSource | undefined>(undefined);

interface PreviewMessageProps {
  danger?: boolean;
  /** A second, smaller line. */
  hint?: string;
  children: ReactNode;
}

/** A short text in the middle of the preview area. */
export function PreviewMessage({ danger = false, hint, children }: PreviewMessageProps) {
  const source = use(ShownFileContext);
  return (
    <div className={`${styles.message} ${danger ? styles.danger : ''}`} role={danger ? 'alert' : undefined}>
      {children}
      {hint && <small>{hint}</small>}
      {danger && source && <Button onClick={() => void openOutside(source)}>用其他应用打开</Button>}
    </div>
  );
}
