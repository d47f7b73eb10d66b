import styles from './mascot.module.css';

export function Mascot() {
  return (
    <svg className={styles.mascot} viewBox="0 0 160 112" aria-hidden>
      <ellipse className={styles.shadow} cx="80" cy="103" rx="66" ry="6" />
      <path className={styles.line} d="M80 24V12" />
      <circle className={styles.accent} cx="80" cy="9" r="5" />
      <rect className={styles.head} x="46" y="22" width="68" height="54" rx="24" />
      <rect className={styles.face} x="55" y="34" width="50" height="26" rx="13" />
      <circle className={styles.accent} cx="70" cy="46" r="3.6" />
      <circle className={styles.accent} cx="90" cy="46" r="3.6" />
      <path className={styles.smile} d="M75 52q5 4 10 0" />
      <path className={styles.laptop} d="M38 66h84l6 32H32z" />
      <circle className={styles.accent} cx="80" cy="82" r="4" />
      <path className={styles.line} d="M24 99h112" />
    </svg>
  );
}
