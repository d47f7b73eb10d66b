import { RefreshCw } from 'lucide-react';
import { useMemo, useState } from 'react';
import type { FolderOwner } from '#shared/bridge/files';
import type { ReviewDiffResult } from '#shared/files/review';
import { zarn } from '../bridge/zarn.ts';
import { isRunActive } from '../chat-model/run.ts';
import { showToast, useAppStore } from '../store/index.ts';
import { settleUnsavedFiles } from '../store/unsaved-tabs.ts';
import { useColumnResize } from '../ui/use-column-resize.ts';
import { BranchMenu } from './branch-menu.tsx';
import { DiffScroller } from './diff-scroller.tsx';
import { FullFileView, HunkView } from './diff-view.tsx';
import { FileList } from './file-list.tsx';
import { LineCounts } from './file-row.tsx';
import { reviewFileList, reviewPrompt } from './review-files.ts';
import { reviewErrorText, useReview } from './use-review.ts';
import styles from './code-review-pane.module.css';

const LIST_WIDTH = { initial: 160, min: 120, max: 420, reserved: 220 };

interface CodeReviewPaneProps {
  active: boolean;
  ctx: FolderOwner & { hostPath?: string };
}

/** The uncommitted changes in the conversation's folder, which the agent can be asked to review. */
export function CodeReviewPane({ active, ctx: { workspaceId, conversationId, hostPath } }: CodeReviewPaneProps) {
  const owner = { workspaceId, conversationId };
  const { diff, branches, error, refresh } = useReview(owner, active);
  const isRunning = useAppStore(({ runs }) => isRunActive(runs[conversationId ?? '']));
  const [selectedPath, setSelectedPath] = useState<string>();
  const [wantsWholeFile, setWantsWholeFile] = useState(false);
  const [isSent, setSent] = useState(false);
  const { width, isResizing, splitter } = useColumnResize(LIST_WIDTH);

  const files = useMemo(() => reviewFileList(diff), [diff]);
  const selected = files.find(({ filePath }) => filePath === selectedPath) ?? files[0];
  // A new file that comes before it in the list doesn't take its place.
  if (selected && selected.filePath !== selectedPath) setSelectedPath(selected.filePath);
  // With incomplete hunks, changed lines would be shown as unchanged.
  const hasWholeFile = !!selected && selected.hunks.length > 0 && !selected.isDeletedFile && !selected.isTruncated;
  const isWholeFile = wantsWholeFile && hasWholeFile;
  const canStart = !!conversationId && files.length > 0 && !isRunning;
  const startText = isRunning ? '已发起审查' : '再次审查';

  async function startReview(): Promise<void> {
    if (!canStart) return;
    const text = reviewPrompt(files, hostPath);
    if (!(await settleUnsavedFiles([], { text, dockElements: [], owner }))) return;
    void useAppStore.getState().sendMessage(text, undefined, undefined, conversationId);
    setSent(true);
  }

  function switchBranch(checkoutRef: string): void {
    zarn.review.switchBranch(owner, checkoutRef).then(refresh, (failure: unknown) => {
      showToast(reviewErrorText(failure, '无法切换分支'), 3000);
    });
  }

  return (
    <div className={styles.pane} data-testid="code-review">
      <div className={styles.header}>
        {branches && <BranchMenu branches={branches} disabled={isRunning} onSwitch={switchBranch} />}
        <span className={styles.summary}>
          {diff?.gitDiff && (
            <>
              {files.length} 个文件
              <LineCounts {...diff.gitDiff.stats} />
            </>
          )}
        </span>
        <button
          type="button"
          aria-pressed={isWholeFile}
          disabled={!hasWholeFile}
          onClick={() => setWantsWholeFile(!isWholeFile)}
        >
          完整文件
        </button>
        <button type="button" title="刷新" aria-label="刷新" onClick={refresh}>
          <RefreshCw />
        </button>
        <button type="button" className={styles.start} disabled={!canStart} onClick={() => void startReview()}>
          {isSent ? startText : '开始审查'}
        </button>
      </div>
      {selected ? (
        <div className={`${styles.body} ${isResizing ? styles.resizing : ''}`}>
          <FileList
            files={files}
            hostPath={hostPath}
            selected={selected}
            style={{ width }}
            onSelect={setSelectedPath}
          />
          <div className={styles.splitter} role="separator" aria-orientation="vertical" {...splitter} />
          <DiffScroller key={`${selected.filePath}|${isWholeFile}`}>
            {isWholeFile ? <FullFileView owner={owner} file={selected} /> : <HunkView file={selected} />}
          </DiffScroller>
        </div>
      ) : (
        <p className={styles.notice} role="status">
          {error ?? (diff ? nothingChanged(diff) : '加载中…')}
        </p>
      )}
    </div>
  );
}

function nothingChanged({ hasSubmodules }: ReviewDiffResult): string {
  return hasSubmodules ? '没有未提交的变更（不含子模块内的变更）' : '没有未提交的变更';
}
