import styles from './spinner.module.css';

/** Sized to replace an icon. */
export function Spinner() {
  return <i className={styles.spinner} aria-hidden />;
}
