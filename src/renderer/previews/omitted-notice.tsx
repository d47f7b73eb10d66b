import styles from './omitted-notice.module.css';

interface OmittedNoticeProps {
  names?: string[];
  /** What an editor shows, but doesn't update. */
  fixed?: string[];
  isEditor?: boolean;
  /** Whether parts of them are drawn. */
  isPartly?: boolean;
}

/** Stands above a document and names what isn't drawn. */
export function OmittedNotice({ names = [], fixed = [], isEditor = false, isPartly = false }: OmittedNoticeProps) {
  const list = names.join('、');
  const sentences = [];
  if (list && isEditor) sentences.push(`编辑器未${isPartly ? '完整' : ''}显示${list}，它们仍在文件中`);
  else if (list) sentences.push(`预览未显示${list}，请用其他应用打开查看`);
  if (fixed.length > 0) sentences.push(`${fixed.join('、')}不随修改更新`);
  if (sentences.length === 0) return null;
  return (
    <div className={styles.notice} role="note">
      {sentences.join('；')}
    </div>
  );
}
