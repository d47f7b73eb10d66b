import { type CSSProperties, useState } from 'react';
import type { ReviewDiffFile } from '#shared/files/review';
import { PageScroller } from '../ui/page/page-frame.tsx';
import { useVisibleRows } from '../ui/page/use-visible-rows.ts';
import { FileRow } from './file-row.tsx';
import styles from './code-review-pane.module.css';

const ROW_HEIGHT = 46;

interface FileListProps {
  files: readonly ReviewDiffFile[];
  hostPath?: string;
  selected: ReviewDiffFile;
  style: CSSProperties;
  onSelect(path: string): void;
}

/** The changed files. Only the rows near the view are drawn: a dependency folder that git doesn't ignore has thousands. */
export function FileList({ style, ...rows }: FileListProps) {
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  return (
    <div ref={setScroller} className={styles.list} style={style} role="group" aria-label="变更文件">
      <PageScroller value={scroller}>
        <FileRows {...rows} />
      </PageScroller>
    </div>
  );
}

function FileRows({ files, hostPath, selected, onSelect }: Omit<FileListProps, 'style'>) {
  const { ref, first, end } = useVisibleRows(ROW_HEIGHT);
  const start = Math.min(first, files.length);
  return (
    <div ref={ref} style={{ height: files.length * ROW_HEIGHT, paddingTop: start * ROW_HEIGHT }}>
      {files.slice(start, end).map((file) => (
        <FileRow
          key={file.filePath}
          file={file}
          hostPath={hostPath}
          height={ROW_HEIGHT}
          isSelected={file === selected}
          onSelect={() => onSelect(file.filePath)}
        />
      ))}
    </div>
  );
}
