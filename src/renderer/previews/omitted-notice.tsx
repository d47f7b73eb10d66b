import styles from './omitted-notice.module.css';

/** Stands above a document and names what its preview can't draw. */
export function OmittedNotice({ names = [] }: { names?: string[] }) {
  if (names.length === 0) return null;
  return (
    <div className={styles.notice} role="note">
      预览未显示{names.join('、')}，请用其他应用打开查看
    </div>
  );
}
