import styles from './omitted-notice.module.css';

interface OmittedNoticeProps {
  names?: string[];
  isEditor?: boolean;
  /** Whether parts of them are drawn. */
  isPartly?: boolean;
}

/** Stands above a document and names what isn't drawn. */
export function OmittedNotice({ names = [], isEditor = false, isPartly = false }: OmittedNoticeProps) {
  if (names.length === 0) return null;
  const list = names.join('、');
  return (
    <div className={styles.notice} role="note">
      {isEditor
        ? `编辑器未${isPartly ? '完整' : ''}显示${list}，它们仍在文件中`
        : `预览未显示${list}，请用其他应用打开查看`}
    </div>
  );
}
