import styles from './spinner.module.css';

/** Goes where a line icon would be. */
export function Spinner() {
  return <i className={styles.spinner} aria-hidden />;
}
