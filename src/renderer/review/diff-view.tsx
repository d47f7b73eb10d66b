import { Fragment, memo, useMemo } from 'react';
import type { FolderOwner } from '#shared/bridge/files';
import type { ReviewDiffFile } from '#shared/files/review';
import { visibleText } from '#shared/lib/visible-text';
import {
  buildFullFileSplitRows,
  FULL_FILE_MAX_LINES,
  type FullFileCell,
  type HunkLine,
  parseHunkLines,
  toSplitRows,
} from './diff-rows.ts';
import { useFileText } from './use-review.ts';
import styles from './diff-view.module.css';

/** The changed parts of a file, old and new side by side. */
export const HunkView = memo(function HunkView({ file }: { file: ReviewDiffFile }) {
  if (file.hunks.length === 0) {
    return <p className={styles.note}>{file.isTruncated ? '差异过长，无法显示' : '该文件没有可显示的文本差异'}</p>;
  }
  return (
    <>
      {file.isTruncated && <p className={styles.note}>差异过长，仅显示前面的部分</p>}
      {file.hunks.map((hunk, index) => (
        <Fragment key={index}>
          <div className={styles.hunk}>
            @@ -{hunk.oldStart},{hunk.oldLines} +{hunk.newStart},{hunk.newLines} @@
          </div>
          {toSplitRows(parseHunkLines(hunk)).map(({ left, right }, row) => (
            <div key={row} className={styles.row}>
              <Half no={left?.oldNo} text={left?.text} tone={toneOfLine(left)} />
              <Half no={right?.newNo} text={right?.text} tone={toneOfLine(right)} />
            </div>
          ))}
        </Fragment>
      ))}
    </>
  );
});

/** The whole file with its changes marked. Falls back to the changed parts. */
export function FullFileView({ owner, file }: { owner: FolderOwner; file: ReviewDiffFile }) {
  const text = useFileText(owner, file);
  const rows = useMemo(
    () =>
      typeof text === 'string' &&
      buildFullFileSplitRows(text, file.hunks)?.map(({ left, right }, index) => (
        <div key={index} className={styles.row}>
          <Half no={left?.no} text={left?.text} tone={toneOfCell(left, 'del')} />
          <Half no={right?.no} text={right?.text} tone={toneOfCell(right, 'add')} />
        </div>
      )),
    [text, file],
  );
  if (text === undefined) return <p className={styles.note}>加载中…</p>;
  if (rows) return rows;
  return (
    <>
      <p className={styles.note}>
        {text === null ? '无法读取完整文件' : `文件超过 ${FULL_FILE_MAX_LINES} 行`}，仅显示变更部分
      </p>
      <HunkView file={file} />
    </>
  );
}

type Tone = HunkLine['kind'] | 'empty';

const toneOfLine = (line: HunkLine | null): Tone => line?.kind ?? 'empty';

function toneOfCell(cell: FullFileCell | null, change: Tone): Tone {
  if (!cell) return 'empty';
  return cell.changed ? change : 'context';
}

/** An empty line has a line break, or it would be missing from what is copied. */
function Half({ no, text, tone }: { no?: number | null; text?: string; tone: Tone }) {
  return (
    <div className={styles.half} data-tone={tone}>
      <span className={styles.number}>{no || ''}</span>
      <span className={styles.text}>{text === '' ? '\n' : text && visibleText(text)}</span>
    </div>
  );
}
