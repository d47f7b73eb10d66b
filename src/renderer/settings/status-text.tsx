import styles from './status-text.module.css';

interface StatusTextProps {
  /** Undefined is neither a success nor a failure. */
  ok?: boolean;
  text: string;
  /** Draws the text as a pill. */
  small?: boolean;
}

export function StatusText({ ok, text, small = false }: StatusTextProps) {
  return (
    <span className={`${styles.status} ${small ? styles.small : ''}`} data-ok={ok}>
      {text}
    </span>
  );
}
